// Image codecs: finding them, and what they can do.
//
// A decompressor is a component of type 'imdc', a compressor one of type 'imco'; the subtype is the codec
// type that image descriptions carry. Where a call takes a codec, it takes a component, an instance of one,
// or one of the values below.
#pragma once

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

inline const auto anyCodec = Word(0).to<Component>();
inline const auto bestSpeedCodec = Word(-1).to<Component>();
inline const auto bestFidelityCodec = Word(-2).to<Component>();
inline const auto bestCompressionCodec = Word(-3).to<Component>();  // compressors only

// What a codec says about itself.
struct CodecInfo {
  std::uint8_t typeName[32];  // length byte first
  std::int16_t version, revision;
  OSType vendor;
  std::uint32_t decompressFlags, compressFlags;
  std::uint32_t formatFlags;  // the low 16 bits: depths
  std::uint8_t compressionAccuracy, decompressionAccuracy;
  std::uint16_t compressionSpeed, decompressionSpeed;  // smaller is faster
  std::uint8_t compressionLevel;                       // larger compresses more
  std::uint8_t reserved;
  std::int16_t minimumHeight;  // of a band
  std::uint8_t more[10];       // of the codec's own
};
static_assert(sizeof(CodecInfo) == 72);
// A compressor whose frames can build on each other says it in `compressFlags`, for compression sessions, and
// in the flags of its component's description, for image sequences.
inline constexpr std::uint32_t compressesTemporally = 0x400;

// The installed compressors by name. Packed where addresses have 4 bytes: the layout that callers there know.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct CodecNameSpec {
  Component codec;  // NULL in a list with one entry for each type
  OSType type;
  std::uint8_t typeName[32];  // length byte first
  Handle name;                // of the component; may be NULL
};
struct CodecNameSpecList {
  std::int16_t count;
  CodecNameSpec list[1];
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(CodecNameSpecList) == 46);
#endif

// Called while images are compressed or decompressed: with 0 first, with 1 and the part done (Fixed), and
// with 2 at the end. Of work that is soon over it hears only the end. An answer other than 0 stops the work.
struct ICMProgressProcRecord {
  ICMProgressUPP procedure;
  Word refCon;
};

extern "C" {

// The version of the codec manager, also under the system information selector 'icmp'.
OSErr CodecManagerVersion(std::uint32_t* version);

// Finds a compressor, a decompressor or both for a codec type; either address may be NULL. `which` is one of
// the values above. noCodec when there is neither.
OSErr FindCodec(OSType codecType, Component which, Component* compressor, Component* decompressor);

// What a decompressor says about itself, or without one a compressor.
OSErr GetCodecInfo(CodecInfo* info, OSType codecType, Component codec);

// A new list in order of the alphabet: of the types that can be compressed to, or with `showAll` of all
// compressors under their own names.
OSErr GetCodecNameList(CodecNameSpecList** list, std::int16_t showAll);
OSErr DisposeCodecNameList(CodecNameSpecList* list);

}  // extern "C"
