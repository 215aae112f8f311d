// Reads and writes files with pictures.
#include <array>

#include "picture_file.h"

namespace {

constexpr std::uint32_t always = componentIsThreadSafe;
// Only the entries by type say that they validate files and declare MIME types; the ones by
// extension run the same operations without these flags.
constexpr std::uint32_t byType = always | validatesFiles | declaresMIMETypes,
                        byExtension = always | subtypeIsExtension;

}  // namespace

// Most files have no type, so the importers are also there under the extensions.
const ComponentRegistration* haldenComponents(std::size_t* count) {
  // The list is built at the first call and kept, because the caller gets a bare pointer into it.
  // Extensions shorter than four letters are filled up with a space, as in 'PCT '.
  static const auto pictures = importerOperations<pictureFiles>(), images = importerOperations<taggedFiles>();
  static const std::array registrations = {
      ComponentRegistration{{'grip', 'PICT', 'vlmr', byType}, 1, "Picture", pictures},
      ComponentRegistration{{'grip', 'PICT', 'vlmr', byExtension}, 1, "Picture", pictures},
      ComponentRegistration{{'grip', 'PCT ', 'vlmr', byExtension}, 1, "Picture", pictures},
      ComponentRegistration{{'grip', 'TIFF', 'vlmr', byType}, 1, "TIFF", images},
      ComponentRegistration{{'grip', 'TIFF', 'vlmr', byExtension}, 1, "TIFF", images},
      ComponentRegistration{{'grip', 'TIF ', 'vlmr', byExtension}, 1, "TIFF", images},
      ComponentRegistration{{'grex', 'PICT', 'vlmr', always}, 1, "Picture", exporterOperations()},
  };
  *count = registrations.size();
  return registrations.data();
}
