// Programs that rely on what image sequences once did.
#include "imagecodec/codec_manager.h"
#include "kinemo/memory.h"

namespace {

struct OldProgram {
  OSType creator;
  std::uint32_t lastVersion;
  ConstStr255Param name;  // only where the creator says nothing
};

constexpr unsigned char demoName[] = "\014Suite X Demo";
constexpr OldProgram oldPrograms[] = {
    {'TBLA', 0x06248000, nullptr},
    {'SLD3', 0x101FFFFF, nullptr},
    {'PRSG', 0x03028000, nullptr},
    {'????', 0x01002000, demoName},
};

}  // namespace

bool isOldProgram(OSType creator, ConstStr255Param name, std::uint32_t version) {
  if (version == 0) return false;  // it does not say
  for (const OldProgram& old : oldPrograms) {
    const bool isIt = creator == old.creator && (!old.name || rRelStringFT(name, old.name) == 0);
    if (isIt && version <= old.lastVersion) return true;
  }
  return false;
}
