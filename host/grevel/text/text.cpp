#include "host/grevel/text.h"

#include <strings.h>

#include <string_view>

#include "host/cut.h"
#include "host/errors.h"
#include "host/grevel/ports/dispatch.h"
#include "host/grevel/text/face.h"

namespace {

constexpr Point unscaled{1, 1};

std::int16_t measure(std::int16_t count, const void* text, FontMetrics* metrics) {
  return callProcedure<&GVProcs::textMeasure>(count, text, unscaled, unscaled, metrics);
}

}  // namespace

void GetPortText(CGrafPtr port, TextSettings* settings) {
  *settings = IsValidPort(port) ? port->text : TextSettings{};
}
void SetPortText(CGrafPtr port, const TextSettings* settings) {
  if (!IsValidPort(port)) return;
  port->text = *settings;
}

void DrawText(const void* text, std::int16_t first, std::int16_t count) {
  if (count <= 0) return;
  callProcedure<&GVProcs::text>(count, static_cast<const char*>(text) + first, unscaled, unscaled);
}

std::int16_t TextWidth(const void* text, std::int16_t first, std::int16_t count) {
  FontMetrics metrics;
  return count > 0 ? measure(count, static_cast<const char*>(text) + first, &metrics) : 0;
}

std::int16_t UnicodeTextWidth(const UniChar* text, std::int32_t count) {
  if (!text) return 0;
  return withoutExceptionsOr<std::int16_t>(
      0, [&] { return cut(widthOfText(text, count, TextScale(currentPort()->text, unscaled, unscaled))); });
}

void GetFontMetrics(FontMetrics* metrics) { measure(0, "", metrics); }

std::int16_t GetFNum(ConstStr255Param name) {
  static constexpr struct {
    std::string_view name;
    std::int16_t number;
  } fonts[] = {{"System", systemFont}, {"Application", applicationFont}, {"Legend", legendFont}};
  for (const auto& font : fonts) {
    if (name[0] != font.name.size()) continue;
    if (strncasecmp(reinterpret_cast<const char*>(name + 1), font.name.data(), name[0]) == 0)
      return font.number;
  }
  return 0;
}
