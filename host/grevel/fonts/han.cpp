#include "host/grevel/fonts/han.h"

const char* hanLanguageOf(std::u16string_view text) {
  // Common ones that Japanese does not write so: hardly a sentence has none of them.
  constexpr std::u16string_view simplified =
      u"们这说么时为还对发过让给吗见问话谢请谁认识现实样觉听爱车开关东长门间马飞电气脑应该头经边";
  constexpr std::u16string_view traditional = u"們這說麼嗎沒妳會來樣覺聽關點實對應";
  constexpr std::u16string_view chinese = u"你您她吧呢啊哪";
  const char* found = nullptr;
  for (const char16_t c : text) {
    if (c < 0x3040 || c == u'・') continue;
    if (c < 0x3100) return "ja";  // its own letters
    if (simplified.find(c) != simplified.npos) return "zh-cn";
    if (traditional.find(c) != traditional.npos) return "zh-tw";
    if (chinese.find(c) != chinese.npos) found = "zh-cn";
  }
  return found;
}
