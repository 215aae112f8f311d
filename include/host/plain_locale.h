// printf and strtod follow the locale that a program has set; the decimal comma then breaks files and
// formats.
#pragma once

#include <locale.h>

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
