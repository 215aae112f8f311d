// Reads and writes picture files.
#include <array>

#include "picture_file.h"

namespace {

constexpr std::uint32_t canTellByData = 0x200, subtypeIsExtension = 0x1000, declaresMIMETypes = 0x4000;

}  // namespace

// Most files have no type, so the importer is also there under the extensions.
const ComponentRegistration* haldenComponents(std::size_t* count) {
  constexpr std::uint32_t always = componentIsThreadSafe;
  static const std::array registrations = {
      ComponentRegistration{{'grip', 'PICT', 'vlmr', always | canTellByData | declaresMIMETypes},
                            1,
                            "Picture",
                            importerOperations()},
      ComponentRegistration{
          {'grip', 'PICT', 'vlmr', always | subtypeIsExtension}, 1, "Picture", importerOperations()},
      ComponentRegistration{
          {'grip', 'PCT ', 'vlmr', always | subtypeIsExtension}, 1, "Picture", importerOperations()},
      ComponentRegistration{{'grex', 'PICT', 'vlmr', always}, 1, "Picture", exporterOperations()},
  };
  *count = registrations.size();
  return registrations.data();
}
