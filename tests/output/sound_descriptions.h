// Sound descriptions for tests.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/sound_descriptions.h"
#include "tests/support/bytes.h"

// A description in its handle, which the test owns.
class Sound {
 public:
  Sound() = default;
  // Sets size to the fields plus the extensions, whatever the caller stored there: 52 bytes of
  // version 1 and an atom of 16 give 68. A test that needs a wrong size writes it through the
  // handle afterwards.
  template <typename Fields>
  explicit Sound(const Fields& fields, const std::string& extensions = "") {
    Fields stored = fields;
    stored.size = static_cast<std::int32_t>(sizeof stored + extensions.size());
    QRMemPtrToHand(&stored, handle_.out(), sizeof stored);
    QRMemPtrAndHand(extensions.data(), handle_, static_cast<Size>(extensions.size()));
  }
  // Lends the handle, which must not be used after this object is gone. The description behind it
  // can be changed even through a const Sound.
  operator SoundDescriptionHandle() const {
    return reinterpret_cast<SoundDescriptionHandle>(Handle(handle_));
  }
  SoundDescriptionHandle* out() { return reinterpret_cast<SoundDescriptionHandle*>(handle_.out()); }
  const SoundDescription* operator->() const { return *SoundDescriptionHandle(*this); }
  // The casts check nothing, so the block must really hold the fields: 52 bytes here, 72 for
  // version 2.
  const SoundDescriptionV1& version1() const { return static_cast<const SoundDescriptionV1&>(*operator->()); }
  const SoundDescriptionV2& version2() const { return static_cast<const SoundDescriptionV2&>(*operator->()); }
  Size size() const { return QRMemGetHandleSize(handle_); }

 private:
  OwnedHandle handle_;
};

inline std::string bytesOf(Handle handle) {
  return handle ? std::string(*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))) : "none";
}

inline SoundDescription plainSound(OSType format, std::int16_t bits = 16, std::int16_t channels = 2) {
  SoundDescription fields{};
  fields.format = format;
  fields.channelCount = channels;
  fields.sampleSize = bits;
  fields.sampleRate = 44100u << 16;
  return fields;
}
// The bytes given here count all channels together. The compression number and the other sizes
// stay zero.
inline SoundDescriptionV1 packedSound(OSType format, std::uint32_t samplesPerPacket,
                                      std::uint32_t bytesPerFrame) {
  SoundDescriptionV1 fields{};
  static_cast<SoundDescription&>(fields) = plainSound(format);
  fields.version = 1;
  fields.samplesPerPacket = samplesPerPacket;
  fields.bytesPerFrame = bytesPerFrame;
  return fields;
}

// An elementary stream descriptor around the settings of a decoder: AAC, 44,100 Hz, stereo.
inline std::string elementaryStream(const std::string& settings = "\x12\x10", std::uint32_t bitRate = 0) {
  // The length takes a single byte, so contents must stay below 128; from there on its top bit
  // would announce further length bytes.
  const auto wrap = [](char tag, const std::string& contents) {
    return std::string{tag, static_cast<char>(contents.size())} + contents;
  };
  // With two bytes of settings, the nested parts come to 4, 19 and 24 bytes, heads included.
  return wrap(3, std::string(3, '\0') +
                     wrap(4, "\x40\x15" + std::string(7, '\0') + bigEndian(bitRate) + wrap(5, settings)));
}
