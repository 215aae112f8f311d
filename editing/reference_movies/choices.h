// The movies that a reference movie lists.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "editing/reference_movies/reference_movies.h"
#include "host/big.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/url.h"

struct MovieChoice {
  struct Head {
    Big<std::uint32_t> flags;
    Big<OSType> type;
    Big<std::uint32_t> size;  // of the data reference behind it
  };
  OwnedHandle dataRef;             // with its head
  std::uint32_t dataRate = 51200;  // bytes in a second
  std::int32_t quality = 0;
  std::int16_t language = -1;       // any
  std::uint16_t computerSpeed = 0;  // that it needs at least
  std::uint16_t contentRating = 0, contentCategories = 0;
  std::optional<std::vector<Big<std::int32_t>>> networkStatuses;  // in which it may be played; else in all
  bool isUsable = true;

  Head head() const;
};

// The last one of the file comes first.
struct MovieChoices {
  std::vector<MovieChoice> all;
};

inline constexpr std::uint32_t usualConnectionSpeed = 51200;

// The speed that the user says the connection has, in hundreds of bytes a second; 0 when nothing is said.
std::uint32_t forcedSpeed();
// Whether the user lets the connection's speed be measured.
bool kmUseAutoBandwidth();

// The URL of the reference movie; NULL when it has none.
Owned<MRURLRef> kmGetReferenceBaseURL(const PublicMovieReadState* source);
// The text of a 'url ' reference, up to its zero.
Owned<MRURLRef> urlFrom(const char* bytes, std::size_t size, MRURLRef base);
// The choice's URL, read against that; NULL for another kind of data reference.
Owned<MRURLRef> urlOf(const MovieChoice& choice, MRURLRef base);
[[nodiscard]] OSErr kmMRURLToHandle(MRURLRef url, Handle* dataRef);
bool kmIsUrlHttpCached(MRURLRef url);

// In small letters, and empty when there is none.
std::string schemeOf(MRURLRef url);
std::string hostOf(MRURLRef url);
inline bool isHttp(MRURLRef url) {
  const std::string scheme = schemeOf(url);
  return scheme == "http" || scheme == "https";
}
