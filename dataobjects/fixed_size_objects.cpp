// The classes that the library itself registers: rectangles, points, matrices and colours.
#include "dataobjects/data_object_classes.h"
#include "dataobjects/moving_rects.h"
#include "host/matrix.h"
#include "host/types.h"

namespace {

// Items of other types or sizes leave the rectangle as it is.
template <typename T>
bool takeItem(KMDataObjectPropertyItem* item, T* value, std::int32_t typeCount, OSType type,
              OSType otherType = 0) {
  // SetDataProperty reads only as many types as typeCount says, so the otherType of 0 is not
  // compared when typeCount is 1.
  return SetDataProperty(item, value, sizeof *value, false, typeCount, type, otherType) == noErr;
}

void getRectItem(const Rect& rect, KMDataObjectPropertyItem* item) {
  const Point topLeft{rect.top, rect.left}, bottomRight{rect.bottom, rect.right};
  // The difference of two 16-bit coordinates can need more bits: 30000 - (-10000) is 40000. Hence
  // the cut back to 16 bits.
  const std::int16_t width = cut(rect.right - rect.left), height = cut(rect.bottom - rect.top);
  // An unknown property is no error here: the item stays without propertyHandled, from which
  // sendProperty makes noSuchProperty.
  switch (item->property) {
    case 'rect':
      GetDataProperty(item, 'gvrt', &rect, sizeof rect, false);
      break;
    case 'topl':
    case 'loc ':
      GetDataProperty(item, 'GVpt', &topLeft, sizeof topLeft, false);
      break;
    case 'btrt':
      GetDataProperty(item, 'GVpt', &bottomRight, sizeof bottomRight, false);
      break;
    case 'top ':
      GetDataProperty(item, 'shor', &rect.top, 2, false);
      break;
    case 'left':
      GetDataProperty(item, 'shor', &rect.left, 2, false);
      break;
    case 'botm':
      GetDataProperty(item, 'shor', &rect.bottom, 2, false);
      break;
    case 'rght':
      GetDataProperty(item, 'shor', &rect.right, 2, false);
      break;
    case 'widt':
      GetDataProperty(item, 'shor', &width, 2, false);
      break;
    case 'hght':
      GetDataProperty(item, 'shor', &height, 2, false);
      break;
  }
}

// Setting a corner or an edge hands the distance to moveRect and so moves the whole rectangle,
// while width and height change only the right or bottom edge. With left 10 and right 30, a 'left'
// of 15 moves it by 5; a 'widt' of 50 instead puts right at 60.
void setRectItem(Rect* rect, KMDataObjectPropertyItem* item) {
  const auto move = [rect](std::int32_t dh, std::int32_t dv) { moveRect(rect, dv, dh); };
  // Starts as the current rectangle, since a shorter item overwrites only the first bytes and the
  // rest has to keep its values.
  Rect whole = *rect;
  Point point{};
  std::int16_t number = 0;
  const auto takesNumber = [&] { return takeItem(item, &number, 2, 'shor', 'ui16'); };
  switch (item->property) {
    case 'rect':
      if (takeItem(item, &whole, 1, 'gvrt')) *rect = whole;
      break;
    case 'topl':
    case 'loc ':
      if (takeItem(item, &point, 1, 'GVpt')) move(point.h - rect->left, point.v - rect->top);
      break;
    case 'btrt':
      if (takeItem(item, &point, 1, 'GVpt')) move(point.h - rect->right, point.v - rect->bottom);
      break;
    case 'top ':
      if (takesNumber()) move(0, number - rect->top);
      break;
    case 'left':
      if (takesNumber()) move(number - rect->left, 0);
      break;
    case 'botm':
      if (takesNumber()) move(0, number - rect->bottom);
      break;
    case 'rght':
      if (takesNumber()) move(number - rect->right, 0);
      break;
    case 'widt':
      if (takesNumber()) rect->right = cut(rect->left + number);
      break;
    case 'hght':
      if (takesNumber()) rect->bottom = cut(rect->top + number);
      break;
  }
}

std::int32_t RectDispatch(KMDataObject, void* data, OSType messageClass, OSType id, void* parameters, bool*,
                          Word) {
  if (messageClass != 'prop') return paramErr;
  if (id != 'get ' && id != 'set ') return noErr;
  auto* items = static_cast<KMDataObjectPropertyItemSet*>(parameters);
  auto* rect = static_cast<Rect*>(data);
  // Items take effect in order, each on the result of those before. With left 0 and right 20,
  // 'rght' 100 and then 'widt' 50 end at 80 to 130; the other order ends at 50 to 100.
  for (std::uint32_t i = 0; items && i < items->count; ++i) {
    KMDataObjectPropertyItem* item = &items->items[i];
    if (item->flags & propertyHandled) continue;
    id == 'get ' ? getRectItem(*rect, item) : setRectItem(rect, item);
  }
  // Errors of single items stay in their result fields while the message itself succeeds, so a bad
  // initial item does not make FixedTypeCreate fail.
  return noErr;
}

struct FixedSizeObject {
  OSType id;
  const char* name;
  std::uint32_t nameLength, size;
  // NULL for a class that knows no properties: initial items are then ignored, and its data is
  // reached with KMDataObjectGetDataPtr.
  decltype(KMDataObjectClassCallbacks::dispatch) dispatch;
};

constexpr FixedSizeObject gFixedSizeObjects[] = {
    {'gvrt', "rect", 4, sizeof(Rect), RectDispatch},
    {'GVpt', "point", 5, sizeof(Point), nullptr},
    {'matr', "matrix", 6, sizeof(MatrixRecord), nullptr},
    {'cRGB', "rgbColor", 8, sizeof(RGBColor), nullptr},
};

// The initial items are set like any others.
std::int32_t FixedTypeCreate(KMDataObject object, void* data, KMDataObjectPropertyItemSet* items,
                             Word refCon) {
  const auto* row = refCon.to<const FixedSizeObject*>();
  bool passUp = false;
  return row->dispatch ? row->dispatch(object, data, 'prop', 'set ', items, &passUp, refCon) : noErr;
}

std::uint32_t FixedTypeGetInstanceSize(KMDataObjectPropertyItemSet*, Word refCon) {
  return refCon.to<const FixedSizeObject*>()->size;
}

}  // namespace

OSErr RegisterFixedSizeTypes() {
  for (const FixedSizeObject& row : gFixedSizeObjects) {
    KMDataObjectClassCallbacks callbacks{};
    callbacks.create = FixedTypeCreate;
    callbacks.instanceSize = FixedTypeGetInstanceSize;
    callbacks.dispatch = row.dispatch;
    KMDataObjectClass made = nullptr;
    // The row's address becomes the refCon that the callbacks read later, so it has to point into
    // the static table and not to a local copy.
    const OSErr error =
        KMDataObjectRegisterClass(&made, nullptr, 0, row.id, row.name, row.nameLength, 0, &callbacks, &row);
    // A class that an earlier call registered is no error, so a call after a failure gets past the
    // finished rows to the rest.
    if (error != noErr && error != dataObjectClassExists) return error;
  }
  return noErr;
}
