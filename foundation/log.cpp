#include "foundation/log.h"

#include <cstdarg>
#include <cstdio>
#include <string>

#include "host/errors.h"
#include "host/system.h"

namespace {

constexpr int warning = 4;

// An address says who the user is between its slashes and the last '@' before the path.
void removeUsers(std::string* text) {
  for (std::size_t slashes = 0; (slashes = text->find("//", slashes)) != text->npos;) {
    const std::size_t site = slashes + 2, end = text->find_first_of("/?#", site);
    const std::size_t user = text->rfind('@', end);
    if (user != text->npos && user >= site) text->erase(site, user + 1 - site);
    slashes = site;
  }
}

}  // namespace

void logTrouble(const char* format, ...) {
  char line[1024];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  withoutExceptions([&] {
    std::string text(line);
    removeUsers(&text);
    SystemLog(warning, WithoutControlCharacters(std::move(text)).c_str());
  });
}
