/*
 * Answers and applies one aspect of a rectangle by way of a message parameter. The getter works
 * the value out of the caller's rectangle and puts it in the reply, as a number, a point or the
 * whole rectangle. The setter fetches a parameter of the matching kind and moves or resizes the
 * caller's rectangle with it. Both choose by the same aspect codes, so a new aspect needs a case
 * in each.
 */
#include "objectmodel/messages/location_parameters.h"

#include "dataobjects/moving_rects.h"
#include "dataobjects/parameters.h"
#include "host/cut.h"

namespace {

std::int32_t heightOf(const Rect& r) { return r.bottom - r.top; }
std::int32_t widthOf(const Rect& r) { return r.right - r.left; }

// The parameter is fetched before the rectangle is touched, so an error leaves it alone. The last
// branch is for 'widt', the one number aspect without a case here.
OSErr setNumber(ComponentMessage message, OSType name, Rect* rect, OSType aspect) {
  std::int32_t number = 0;
  if (const OSErr error = getParameter(message, name, 'long', &number); error != noErr) return error;
  // In 64 bits the difference from a side cannot overflow, even for the lowest 32-bit number.
  const std::int64_t value = number;
  switch (aspect) {
    case 'top ':
      moveRect(rect, value - rect->top, 0);
      break;
    case 'botm':
      // The vertical distance comes first: with top 10 and bottom 60, a new bottom of 100 moves
      // the rectangle down by 40, to 50 and 100.
      moveRect(rect, value - rect->bottom, 0);
      break;
    case 'left':
      moveRect(rect, 0, value - rect->left);
      break;
    case 'rght':
      moveRect(rect, 0, value - rect->right);
      break;
    case 'hght':
      rect->bottom = cut(rect->top + value);
      break;
    default:
      rect->right = cut(rect->left + value);
  }
  return noErr;
}

OSErr setPoint(ComponentMessage message, OSType name, Rect* rect, OSType aspect) {
  Point point{};
  if (const OSErr error = getParameter(message, name, 'GVpt', &point); error != noErr) return error;
  // A size keeps the top left corner in place. The last branch serves both 'loc ' and 'topl'.
  if (aspect == 'dims') {
    rect->bottom = cut(rect->top + point.v);
    rect->right = cut(rect->left + point.h);
  } else if (aspect == 'btrt') {
    moveRect(rect, point.v - rect->bottom, point.h - rect->right);
  } else {
    moveRect(rect, point.v - rect->top, point.h - rect->left);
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
      return number(heightOf(rect));
    case 'widt':
      return number(widthOf(rect));
    case 'loc ':
    case 'topl':
      return point({rect.top, rect.left});
    case 'btrt':
      return point({rect.bottom, rect.right});
    case 'dims':
      // The numbers above answer the 32-bit difference as it is, while the parts of a point go
      // through cut first.
      return point({cut(heightOf(rect)), cut(widthOf(rect))});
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
