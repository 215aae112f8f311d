#include <sys/random.h>

#include <bit>
#include <cstring>

#include "host/mirel/instance.h"

namespace {

struct Secret {
  std::uint64_t first = 0x9E3779B97F4A7C15, second = 0xC2B2AE3D27D4EB4F;
};

Secret makeSecret() {
  Secret secret;
  // Without random numbers the hash is as good, but known.
  if (getrandom(&secret, sizeof secret, GRND_NONBLOCK) != sizeof secret) return {};
  return secret;
}

}  // namespace

// SipHash-1-3. Keys come from files, and nobody may choose such that all have one hash: a table of them would
// take quadratic time.
MRHashCode hashBytes(const void* bytes, std::size_t length) {
  static const Secret secret = makeSecret();
  std::uint64_t a = secret.first ^ 0x736F6D6570736575, b = secret.second ^ 0x646F72616E646F6D,
                c = secret.first ^ 0x6C7967656E657261, d = secret.second ^ 0x7465646279746573;
  const auto mix = [&] {
    a += b, b = std::rotl(b, 13) ^ a, a = std::rotl(a, 32);
    c += d, d = std::rotl(d, 16) ^ c;
    a += d, d = std::rotl(d, 21) ^ a;
    c += b, b = std::rotl(b, 17) ^ c, c = std::rotl(c, 32);
  };
  const auto add = [&](std::uint64_t piece) {
    d ^= piece;
    mix();
    a ^= piece;
  };
  const auto* next = static_cast<const unsigned char*>(bytes);
  std::size_t left = length;
  for (; left >= 8; left -= 8, next += 8) {
    std::uint64_t piece;
    std::memcpy(&piece, next, 8);
    add(piece);
  }
  std::uint64_t last = 0;
  if (left > 0) std::memcpy(&last, next, left);
  add(last ^ std::uint64_t{length} << 56);
  c ^= 0xFF;
  for (int i = 0; i < 3; ++i) mix();
  return static_cast<MRHashCode>(a ^ b ^ c ^ d);
}
