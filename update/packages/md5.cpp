#include "update/packages/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// The whole parts of 2^32 * |sin(i + 1)|.
constexpr std::uint32_t table[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
constexpr int shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

constexpr std::uint32_t fromLittle(std::uint32_t value) {
  return std::endian::native == std::endian::little ? value : __builtin_bswap32(value);
}

void MD5Transform(std::uint32_t (&state)[4], const std::uint8_t* block) {
  std::uint32_t words[16];
  std::memcpy(words, block, sizeof words);
  for (std::uint32_t& word : words) word = fromLittle(word);
  std::uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
#pragma GCC unroll 64
  for (unsigned i = 0; i < 64; ++i) {
    const unsigned round = i / 16;
    const std::uint32_t mixed = round == 0   ? (b & c) | (~b & d)
                                : round == 1 ? (b & d) | (c & ~d)
                                : round == 2 ? b ^ c ^ d
                                             : c ^ (b | ~d);
    const unsigned word = (round == 0 ? i : round == 1 ? 5 * i + 1 : round == 2 ? 3 * i + 5 : 7 * i) % 16;
    const std::uint32_t next = b + std::rotl(a + mixed + table[i] + words[word], shifts[round][i % 4]);
    a = d;
    d = c;
    c = b;
    b = next;
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

}  // namespace

void MD5Init_priv(MD5Context* context) {
  *context = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, 0, {}};
}

void MD5Update_priv(MD5Context* context, const void* given, std::size_t count) {
  const auto* bytes = static_cast<const std::uint8_t*>(given);
  constexpr std::size_t blockSize = sizeof context->block;
  while (count > 0) {
    const std::size_t filled = context->bits / 8 % blockSize;
    const std::size_t taken = std::min(count, blockSize - filled);
    if (taken == blockSize) {
      MD5Transform(context->state, bytes);
    } else {
      std::memcpy(context->block + filled, bytes, taken);
      if (filled + taken == blockSize) MD5Transform(context->state, context->block);
    }
    context->bits += taken * 8;
    bytes += taken;
    count -= taken;
  }
}

void MD5Final_priv(MD5Digest* digest, MD5Context* context) {
  constexpr std::uint8_t padding[64] = {0x80};
  const std::uint64_t bits = context->bits;
  constexpr std::size_t lengthPlace = 56;
  const std::size_t filled = bits / 8 % sizeof context->block;
  MD5Update_priv(context, padding, (filled < lengthPlace ? lengthPlace : lengthPlace + 64) - filled);
  const std::uint32_t length[2] = {fromLittle(static_cast<std::uint32_t>(bits)),
                                   fromLittle(static_cast<std::uint32_t>(bits >> 32))};
  MD5Update_priv(context, length, sizeof length);
  for (std::uint32_t& word : context->state) word = fromLittle(word);
  std::memcpy(digest->data(), context->state, digest->size());
  *context = {};
}
