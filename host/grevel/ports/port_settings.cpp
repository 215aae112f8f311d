// The colours, patterns and pen of a port.
#include "host/grevel/port.h"
#include "host/memory.h"

namespace {

constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF}, black{0, 0, 0};

// Numbers are not looked up in a table of colours: whiteColor gives white, and every other number
// gives black.
RGBColor colorOfNumber(std::int32_t number) { return number == whiteColor ? white : black; }

}  // namespace

void RGBForeColor(const RGBColor* color) { currentPort()->foreground = *color; }
void RGBBackColor(const RGBColor* color) { currentPort()->background = *color; }
void GetForeColor(RGBColor* color) { *color = currentPort()->foreground; }
void GetBackColor(RGBColor* color) { *color = currentPort()->background; }
void ForeColor(std::int32_t number) { currentPort()->foreground = colorOfNumber(number); }
void BackColor(std::int32_t number) { currentPort()->background = colorOfNumber(number); }
// A port that is not valid gives zero in all three parts, not the grey that new ports start with.
void GetPortOpColor(CGrafPtr port, RGBColor* color) {
  *color = IsValidPort(port) ? port->operation : RGBColor{};
}
void SetPortOpColor(CGrafPtr port, const RGBColor* color) {
  if (!IsValidPort(port)) return;
  port->operation = *color;
}

void BackPat(const Pattern* pattern) { currentPort()->backPattern = *pattern; }

// The error is set on success too, so an older one does not linger.
PixPatHandle NewPixPat() {
  OSErr error;
  const auto pattern = reinterpret_cast<PixPatHandle>(QRMemNewHandleClear(sizeof(PixPat), &error));
  setDrawingError(error);
  return pattern;
}
void DisposePixPat(PixPatHandle pattern) {
  if (pattern) QRMemDisposeHandle(reinterpret_cast<Handle>(pattern));
}
void GetPortBackPixPat(CGrafPtr port, PixPatHandle copy) {
  if (IsValidPort(port) && copy && *copy) (**copy).pattern = port->backPattern;
}
// Only the pattern inside the record is copied, so the port does not depend on the handle
// afterwards. An empty handle changes nothing.
void SetPortBackPixPat(CGrafPtr port, PixPatHandle pattern) {
  if (IsValidPort(port) && pattern && *pattern) port->backPattern = (**pattern).pattern;
}

void GetPenState(PenState* pen) { *pen = currentPort()->pen; }
void SetPenState(const PenState* pen) { currentPort()->pen = *pen; }
// The pen stays where it is, and its level is left alone: a hidden pen is still hidden afterwards.
void ResetPen() {
  PenState& pen = currentPort()->pen;
  pen = {pen.location, {1, 1}, penCopy, solidPattern};
}
std::int16_t GetPortPenLevel(CGrafPtr port) {
  if (!IsValidPort(port)) return {};
  return port->penLevel;
}
// Below zero the standard procedures fill no pixels, but lines and text still move the pen.
void SetPortPenLevel(CGrafPtr port, std::int16_t level) {
  if (!IsValidPort(port)) return;
  port->penLevel = level;
}
