// How MPEG-4 describes a stream (ISO/IEC 14496-1), as the atom 'esds' has it behind its version and flags: descriptors that lie
// in each other say what the stream is, and what its decoder must know.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

using DescriptorBytes = std::span<const std::uint8_t>;

inline std::optional<DescriptorBytes> skipInDescriptor(std::optional<DescriptorBytes> bytes,
                                                       std::size_t count) {
  if (!bytes || bytes->size() < count) return std::nullopt;
  return bytes->subspan(count);
}

// A descriptor is a tag, a size of up to four bytes with 7 bits each, and the contents. Takes one off the
// front and answers its contents; none when it has another tag or does not fit.
inline std::optional<DescriptorBytes> takeDescriptor(DescriptorBytes& bytes, std::uint8_t tag) {
  if (bytes.empty() || bytes[0] != tag) return std::nullopt;
  std::size_t at = 1, size = 0;
  for (bool goesOn = true; goesOn; ++at) {
    if (at == bytes.size() || at > 4) return std::nullopt;
    size = size << 7 | (bytes[at] & 0x7F);
    goesOn = bytes[at] & 0x80;
  }
  if (size > bytes.size() - at) return std::nullopt;
  const DescriptorBytes contents = bytes.subspan(at, size);
  bytes = bytes.subspan(at + size);
  return contents;
}

// What a stream's descriptor says of the decoder: fields of fixed sizes, then its settings.
inline std::optional<DescriptorBytes> findDecoderOfStream(DescriptorBytes bytes) {
  enum : std::uint8_t { stream = 3, decoder = 4 };
  enum : std::uint8_t { dependsOnStream = 0x80, hasURL = 0x40, hasClockStream = 0x20 };
  std::optional<DescriptorBytes> inner = takeDescriptor(bytes, stream);
  if (!inner || inner->size() < 3) return std::nullopt;
  const std::uint8_t flags = (*inner)[2];
  inner = inner->subspan(3);
  if (flags & dependsOnStream) inner = skipInDescriptor(inner, 2);
  if (flags & hasURL && inner && !inner->empty())
    inner = skipInDescriptor(inner, 1 + std::size_t{(*inner)[0]});
  if (flags & hasClockStream) inner = skipInDescriptor(inner, 2);
  return inner ? takeDescriptor(*inner, decoder) : std::nullopt;
}

inline std::optional<DescriptorBytes> findDecoderSettings(DescriptorBytes bytes) {
  constexpr std::uint8_t settings = 5;
  std::optional<DescriptorBytes> decoder = skipInDescriptor(findDecoderOfStream(bytes), 13);
  return decoder ? takeDescriptor(*decoder, settings) : std::nullopt;
}
