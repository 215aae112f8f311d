#include "objectmodel/messages/location_parameters.h"

#include "dataobjects/parameters.h"
#include "host/grevel/geometry.h"

namespace {

std::int16_t difference(std::int32_t a, std::int32_t b) { return static_cast<std::int16_t>(a - b); }
std::int16_t sum(std::int32_t a, std::int32_t b) { return static_cast<std::int16_t>(a + b); }

Point sizeOf(const Rect& r) { return {difference(r.bottom, r.top), difference(r.right, r.left)}; }

void move(Rect* rect, std::int32_t down, std::int32_t right) {
  OffsetRect(rect, static_cast<std::int16_t>(right), static_cast<std::int16_t>(down));
}

OSErr setNumber(ComponentMessage message, OSType name, Rect* rect, OSType aspect) {
  std::int32_t value = 0;
  if (const OSErr error = getParameter(message, name, 'long', &value); error != noErr) return error;
  switch (aspect) {
    case 'top ':
      move(rect, value - rect->top, 0);
      break;
    case 'botm':
      move(rect, value - rect->bottom, 0);
      break;
    case 'left':
      move(rect, 0, value - rect->left);
      break;
    case 'rght':
      move(rect, 0, value - rect->right);
      break;
    case 'hght':
      rect->bottom = sum(rect->top, value);
      break;
    default:
      rect->right = sum(rect->left, value);
  }
  return noErr;
}

OSErr setPoint(ComponentMessage message, OSType name, Rect* rect, OSType aspect) {
  Point point{};
  if (const OSErr error = getParameter(message, name, 'GVpt', &point); error != noErr) return error;
  if (aspect == 'dims') {
    rect->bottom = sum(rect->top, point.v);
    rect->right = sum(rect->left, point.h);
  } else if (aspect == 'btrt') {
    move(rect, point.v - rect->bottom, point.h - rect->right);
  } else {
    move(rect, point.v - rect->top, point.h - rect->left);
  }
  return noErr;
}

}  // namespace

OSErr KMMessageGetLocationProperty(ComponentMessage message, OSType name, const Rect& rect, OSType aspect) {
  const auto number = [&](std::int32_t value) { return setReplyParameter(message, name, 'long', value); };
  const auto point = [&](Point value) { return setReplyParameter(message, name, 'GVpt', value); };
  switch (aspect) {
    case 'top ':
      return number(rect.top);
    case 'left':
      return number(rect.left);
    case 'botm':
      return number(rect.bottom);
    case 'rght':
      return number(rect.right);
    case 'hght':
      return number(sizeOf(rect).v);
    case 'widt':
      return number(sizeOf(rect).h);
    case 'loc ':
    case 'topl':
      return point({rect.top, rect.left});
    case 'btrt':
      return point({rect.bottom, rect.right});
    case 'dims':
      return point(sizeOf(rect));
    case 'rect':
      return setReplyParameter(message, name, 'gvrt', rect);
    default:
      return noSuchProperty;
  }
}

OSErr KMMessageSetLocationProperty(ComponentMessage message, OSType name, Rect* rect, OSType aspect) {
  switch (aspect) {
    case 'top ':
    case 'left':
    case 'botm':
    case 'rght':
    case 'hght':
    case 'widt':
      return setNumber(message, name, rect, aspect);
    case 'loc ':
    case 'topl':
    case 'btrt':
    case 'dims':
      return setPoint(message, name, rect, aspect);
    case 'rect':
      return getParameter(message, name, 'gvrt', rect);
    default:
      return noSuchProperty;
  }
}
