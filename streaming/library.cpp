// The start and the end of the streaming library, and its tables of texts.
#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstring>

#include "foundation/atoms.h"
#include "foundation/resource_file.h"
#include "host/clock.h"
#include "host/memory.h"
#include "host/plain_locale.h"
#include "kinemo/error_numbers.h"
#include "kinemo/streaming.h"
#include "streaming/startup.h"

namespace {

// One resource number for all tables; the resource type tells them apart.
constexpr std::int16_t tables = -18235;

std::atomic<std::uint32_t> lastID{0};

// A table of texts from the library's resources: atoms of its own type, by number.
class Texts {
 public:
  // Check isThere before calling at, which uses the table without testing it; find makes the test
  // itself.
  explicit Texts(OSType type) : type_(type), table_(KMGetDorvikResource_priv(type, tables, 0, nullptr)) {}
  bool isThere() const { return table_; }
  // The address lies in the table. NULL when there is none.
  const char* get(KMAtom atom, std::int32_t* size) const {
    void* text = nullptr;
    // Atom 0 means that the search found nothing, so it becomes NULL here for both find and at.
    return atom && KMGetAtomDataPtr_priv(table_, atom, size, &text) == noErr ? static_cast<char*>(text)
                                                                             : nullptr;
  }
  const char* find(std::int32_t id, std::int32_t* size) const {
    return table_ ? get(KMFindChildByID_priv(table_, rootAtom, type_, id, nullptr), size) : nullptr;
  }
  const char* at(std::int16_t index, std::int32_t* id) const {
    std::int32_t size = 0;
    return get(KMFindChildByIndex_priv(table_, rootAtom, type_, index, id), &size);
  }

 private:
  const OSType type_;
  const OwnedContainer table_;
};

bool isSame(char a, char b) {
  // A fixed locale keeps the comparison independent of the user's settings. The cast matters
  // because tolower_l is undefined for negative characters.
  const auto lower = [](char c) { return tolower_l(static_cast<unsigned char>(c), PlainLocale::plain()); };
  return lower(a) == lower(b);
}

}  // namespace

OSErr _INIT_KinemoStreamingLib(std::int32_t) {
  // Starts from the clock, so that a new run does not begin with the same numbers each time.
  lastID = TickCount();
  return noErr;
}
OSErr InitializeKMS() { return noErr; }
OSErr TerminateKMS() { return noErr; }
void kmsdebugf(const char*, ...) {}

std::uint32_t KMSGetLocalUniqueID() {
  // The atomic increment gives threads different values. 0 is passed over: after 0xFFFFFFFF the
  // counter wraps to 0, and the loop goes on to 1.
  std::uint32_t id = 0;
  while (id == 0) id = ++lastID;
  return id;
}

// False when the table has no text for the error or there is no room; the buffer is then
// untouched.
bool KMSGetErrorString(std::int32_t error, std::uint32_t size, char* text) {
  const Texts texts('ERRC');
  std::int32_t length = 0;
  const char* const found = texts.find(error, &length);
  if (!found || size == 0) return false;
  const std::size_t count = std::min<std::size_t>(static_cast<std::size_t>(length), size);
  std::memcpy(text, found, count);
  // The last byte copied gives way to the terminator, so the text ends within size. Of 20 stored
  // bytes, a size of 8 keeps 7 characters.
  text[count - 1] = 0;
  return true;
}

OSErr KMSRegionTagToLanguageTagString(std::int32_t region, Handle* tag) {
  if (!tag) return paramErr;
  *tag = nullptr;
  const Texts texts('RLTM');
  if (!texts.isThere()) return noConductor;
  std::int32_t size = 0;
  const char* const found = texts.find(region, &size);
  // The text has to be copied, because the table goes away with texts on return.
  return found ? QRMemPtrToHand(found, tag, size) : unknownStreamData;
}

// An exact match, ignoring case, ends the search. Otherwise the last entry of the same language
// counts: "en-AU" against "en-US" and "en-GB" gives the region of "en-GB". With no match at all
// the region is 0, still without an error.
OSErr KMSLanguageTagStringToRegionTag(const char* tag, std::int32_t* region) {
  if (!tag || !region) return paramErr;
  *region = 0;
  const Texts texts('RLTM');
  if (!texts.isThere()) return noConductor;
  std::int32_t id = 0;
  const char* known = nullptr;
  // Indexes start at 1, and the first one past the end gives NULL.
  for (std::int16_t i = 1; (known = texts.at(i, &id)); ++i) {
    const std::size_t length = std::strlen(known);
    // Both terminators take part, so reaching the end of the known tag means that the two are
    // equally long, not that one merely begins the other.
    const auto difference = std::mismatch(known, known + length + 1, tag, tag + std::strlen(tag) + 1, isSame);
    if (difference.first == known + length + 1) {
      *region = id;
      return noErr;
    }
    // The same two letters of a language, and another country. "est" is no Spanish.
    const bool isLanguage = length > 2 && known[2] == '-' && difference.first - known >= 2;
    // The first two characters are known to match here, so tag[2] is at worst the terminator. The
    // loop goes on, since an exact match may still follow.
    if (isLanguage && (tag[2] == '-' || tag[2] == '\0')) *region = id;
  }
  return noErr;
}
