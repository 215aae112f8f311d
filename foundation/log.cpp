#include "foundation/log.h"

#include <algorithm>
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
  std::va_list arguments, again;
  va_start(arguments, format);
  va_copy(again, arguments);
  withoutExceptions([&] {
    // All of it: where an address is cut off, nothing tells that it began with a user.
    std::string text(static_cast<std::size_t>(std::max(0, std::vsnprintf(nullptr, 0, format, arguments))),
                     '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    removeUsers(&text);
    SystemLog(warning, WithoutControlCharacters(std::move(text)).c_str());
  });
  va_end(again);
  va_end(arguments);
}
