// The MD5 digest (RFC 1321), by which packages are compared with what was announced and signed.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

struct MD5Context {
  std::uint32_t state[4];
  std::uint64_t bits;
  std::uint8_t block[64];
};
using MD5Digest = std::array<std::uint8_t, 16>;

void MD5Init_priv(MD5Context* context);
void MD5Update_priv(MD5Context* context, const void* bytes, std::size_t count);
// Also clears the context.
void MD5Final_priv(MD5Digest* digest, MD5Context* context);
