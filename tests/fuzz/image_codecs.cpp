// Frames of the delivered compressed types.
#include <cstring>
#include <string>

#include "host/components.h"
#include "host/grevel.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // The two lists run side by side: one index picks both the type and the mark its frames begin
  // with.
  constexpr OSType types[] = {'rle ', 'rpza', 'smc '}, marks[] = {'kRLE', 'kRPZ', 'kSMC'};
  constexpr std::int16_t depths[] = {1, 2, 4, 8, 16, 24, 32};
  // Neither is a multiple of 4, so the 4 by 4 blocks of 'rpza' and 'smc ' do not fit evenly at the
  // right and bottom edges.
  constexpr std::int16_t width = 21, height = 10;
  if (size < 2) return 0;
  const int kind = data[0] % 3;
  const std::int16_t depth = depths[data[1] % 7];

  // The head is right, so that the rest is read.
  struct Head {
    // The head is copied into the frame byte for byte, so the members must follow each other
    // without gaps: 4, four times 2, and 4 bytes.
    Big<OSType> mark;
    Big<std::uint16_t> version, depth, width, height;
    Big<std::uint32_t> flags;
  } head{marks[kind], 1, static_cast<std::uint16_t>(depth), width, height, data[1] >> 7};
  std::string frame(reinterpret_cast<const char*>(&head), sizeof head);
  frame.append(reinterpret_cast<const char*>(data) + 2, size - 2);
  char* const bytes = new char[frame.size()];  // reading past the end shows
  std::memcpy(bytes, frame.data(), frame.size());

  ImageDescription image{};
  image.size = sizeof image;
  image.codec = types[kind];
  image.width = width;
  image.height = height;
  image.depth = depth;
  image.colorTableID = -1;
  // The address of this pointer stands in for a handle. It is no block of the memory manager, so
  // it must not be resized or disposed of.
  ImageDescription* description = &image;
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, height, width};
  OwnedInstance codec;
  // There is no drawing world of 24 bits here: such frames are drawn into one of 32.
  if (NewGWorld(&world, depth == 24 ? 32 : depth, &bounds, nullptr, nullptr, 0) == noErr &&
      OpenADefaultComponent('imdc', types[kind], codec.out()) == noErr) {
    CodecCapabilities capabilities;
    CodecDecompressParams parameters{};
    parameters.description = &description;
    parameters.data = bytes;
    parameters.dataSize = static_cast<std::int32_t>(frame.size());
    // First and last at once: the whole frame comes as a single band.
    parameters.conditionFlags = codecConditionFirstBand | codecConditionLastBand;
    parameters.capabilities = &capabilities;
    parameters.destination = **GetPortPixMap(world);
    LockPixels(GetPortPixMap(world));
    // Asked for after locking, and put into the copied pixel map in place of the address that came
    // with it.
    parameters.destination.baseAddr = GetPixBaseAddr(GetPortPixMap(world));
    parameters.destinationRect = parameters.sourceRect = bounds;
    ImageCodecPreDecompress(codec, &parameters);
    ImageCodecBandDecompress(codec, &parameters);
  }
  if (world) DisposeGWorld(world);
  delete[] bytes;
  return 0;
}
