// What decompressors say about themselves, which is read before any of them is opened.
#include "imagesequence/chain/abilities.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  readCharacterization({reinterpret_cast<const char*>(data), size});
  return 0;
}
