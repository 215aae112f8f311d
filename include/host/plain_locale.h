// printf, strtod and strcasecmp follow the locale that a program has set: a decimal comma then breaks files and formats,
// and in Turkish "TIFF" is another word than "tiff".
#pragma once

#include <locale.h>
#include <strings.h>

#include <string_view>

// The calling thread has the C locale while this lives.
class PlainLocale {
 public:
  PlainLocale() : before_(uselocale(plain())) {}
  ~PlainLocale() { uselocale(before_); }
  PlainLocale(const PlainLocale&) = delete;
  PlainLocale& operator=(const PlainLocale&) = delete;

  static locale_t plain() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
  }

 private:
  locale_t before_;
};

// For names that follow no language, such as those of formats and servers.
inline bool isSameWithoutCase(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  return a.empty() || strncasecmp_l(a.data(), b.data(), a.size(), PlainLocale::plain()) == 0;
}
inline bool beginsWithoutCase(std::string_view text, std::string_view beginning) {
  return isSameWithoutCase(text.substr(0, beginning.size()), beginning);
}
