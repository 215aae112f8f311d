// ICC profiles of images.
#include "imagecodec/descriptions/image_profile.h"

#include <cstring>
#include <string>

#include "host/chromel.h"
#include "host/memory.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pixel_formats.h"
#include "imagecodec/extensions.h"
#include "imagecodec/image_geometry.h"
#include "imagecodec/pixel_formats.h"
#include "kinemo/errors.h"

namespace {

// Turns what a description says of its colours into an ICC profile, and that into a colour space.
// A profile stored in the description is handed out as it is; otherwise the colour parameters and
// gamma become a dictionary describing an RGB display, from which the colour management library
// makes the profile in a handle. Colour parameters come from the extensions or, failing those,
// from the DV table. A separate check compares the colour space named in a profile with the one
// that a pixel format needs.
constexpr OSErr profileNotMade = -4960;

struct Chromaticity {
  double x, y;
};
struct Primaries {
  Chromaticity red, green, blue;
};

// Chromaticities by the primaries index of the colour parameters. An index without a case of its
// own, also the one for unspecified, gets the default set, which is close to SMPTE C but not equal
// to it.
Primaries primariesOf(std::uint16_t index) {
  switch (index) {
    case 1:  // ITU-R BT.709-2
      return {{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}};
    case 5:  // EBU 3213
      return {{0.64, 0.33}, {0.29, 0.60}, {0.15, 0.06}};
    case 6:  // SMPTE C
      return {{0.63, 0.34}, {0.31, 0.595}, {0.155, 0.07}};
    default:
      return {{0.63, 0.34}, {0.295, 0.605}, {0.155, 0.077}};
  }
}

// The stated level counts only when the transfer function is unspecified: 0x00023333 then gives
// about 2.2. With code 1 or 7 it is ignored in favour of 1.961, and a stated 0 means no level,
// which gives 1.8.
double gammaOf(std::uint16_t transferFunction, Fixed stated) {
  constexpr std::uint16_t bt709 = 1, unspecified = 2, smpte240M = 7;
  if (transferFunction == bt709 || transferFunction == smpte240M) return 1.961;
  return transferFunction == unspecified && stated != 0 ? stated / 65536.0 : 1.8;
}

MRStringRef createName(const ColorParameters& colors) {
  const std::uint16_t primaries = colors.primaries, transfer = colors.transferFunction,
                      matrix = colors.matrix;
  const auto are = [&](int p, int t, int m) { return primaries == p && transfer == t && matrix == m; };
  if (are(1, 1, 1)) return MRLiteral("HDTV");
  if (are(6, 1, 6)) return MRLiteral("Composite NTSC");
  if (are(5, 1, 6)) return MRLiteral("Composite PAL");
  if (are(6, 7, 7)) return MRLiteral("HDTV Interim Color Implementation");
  // Parameters of (9,16,9), for example, give "Kinemo 'nclc' Video (9,16,9)".
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("Kinemo 'nclc' Video (%hu,%hu,%hu)"), primaries,
                                  transfer, matrix);
}

Owned<MRMutableDictionaryRef> describeDisplay(const ColorParameters& colors, Fixed statedGamma) {
  Owned<MRMutableDictionaryRef> display(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  const Owned<MRStringRef> name(createName(colors));
  if (!display || !name) return {};
  MRDictionaryAddValue(display, MRLiteral("profileType"), MRLiteral("displayRGB"));
  MRDictionaryAddValue(display, MRLiteral("description"), name);
  const auto add = [&](MRStringRef key, double value) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberFloat64, &value));
    // A number that could not be made is left out here and noticed by the count at the end.
    if (number) MRDictionaryAddValue(display, key, number);
  };
  const double gamma = gammaOf(colors.transferFunction, statedGamma);
  add(MRLiteral("gammaR"), gamma);
  add(MRLiteral("gammaG"), gamma);
  add(MRLiteral("gammaB"), gamma);
  const Primaries primaries = primariesOf(colors.primaries);
  add(MRLiteral("phosphorRx"), primaries.red.x);
  add(MRLiteral("phosphorRy"), primaries.red.y);
  add(MRLiteral("phosphorGx"), primaries.green.x);
  add(MRLiteral("phosphorGy"), primaries.green.y);
  add(MRLiteral("phosphorBx"), primaries.blue.x);
  add(MRLiteral("phosphorBy"), primaries.blue.y);
  add(MRLiteral("whitePointx"), 0.3127);
  add(MRLiteral("whitePointy"), 0.329);
  // Two strings, three gammas, six phosphor coordinates and two for the white point. If an entry
  // is missing the result is empty, so no profile is made from half a description. Adding a key
  // means raising this number.
  constexpr MRIndex complete = 13;
  return MRDictionaryGetCount(display) == complete ? display : Owned<MRMutableDictionaryRef>();
}

// A date of its own would make two profiles of the same colours differ.
OSErr setDate(CMProfileRef profile) {
  // The whole header is read and written back, so that just the date changes.
  CMProfileHeader header;
  if (const OSErr error = CMGetProfileHeader(profile, &header)) return error;
  header.created = {2005, 4, 1, 1, 1, 1};
  return CMSetProfileHeader(profile, &header);
}

OSErr makeProfile(MRDictionaryRef display, Handle bytes) {
  CMProfileRef profile;
  OSErr error = CMNewProfile(&profile, bytes);
  // Each step runs only if the one before succeeded. The date goes in after the profile is filled
  // and before CMUpdateProfile, so that the update includes it.
  if (error == noErr) error = CMMakeProfile(profile, display);
  if (error == noErr) error = setDate(profile);
  if (error == noErr) error = CMUpdateProfile(profile);
  CMCloseProfile(profile);
  return error;
}

// The first argument is the context given to PVDataProviderCreateWithData, which is the MRData
// object itself and not its bytes. Releasing it gives up the reference that createColorSpace
// handed over.
void icmReleaseMRDataForPVDataProvider(const void* data, const void*, Size) { MRRelease(data); }

// 0: none that a profile could describe.
OSType colorSpaceOf(OSType pixelFormat) {
  if (pixelFormat == 'cmyk') return 'CMYK';
  // Among indexed formats, 1 and those above 32 are greys: 40 gives 'GRAY', 8 gives 'RGB '.
  if (isIndexed(pixelFormat)) return pixelFormat == 1 || pixelFormat > 32 ? 'GRAY' : 'RGB ';
  const PixelFormat* const format = findPixelFormat(pixelFormat);
  if (!format || format->kind == PixelKind::video) return 0;
  return format->kind == PixelKind::greys ? 'GRAY' : 'RGB ';
}

}  // namespace

OSErr getColorParameters(ImageDescriptionHandle description, ColorParameters* parameters) {
  const auto stored = extensionData(description, 'colr');
  if (stored && stored->size() == sizeof *parameters) {
    // The caller's record is filled before its type is known, so its contents mean something only
    // when noErr is returned.
    std::memcpy(static_cast<void*>(parameters), stored->data(), sizeof *parameters);
    if (parameters->type == 'nclc') return noErr;
  }
  // Films from elsewhere have the same numbers behind another type, and one byte more.
  for (ExtensionWalk extension(description); extension.next();) {
    const std::string_view data = extension.data();
    if (extension.type() != 'colr' || data.size() <= sizeof *parameters || !data.starts_with("nclx"))
      continue;
    std::memcpy(static_cast<void*>(parameters), data.data(), sizeof *parameters);
    // Callers then have a single type to deal with, wherever the numbers came from.
    parameters->type = 'nclc';
    return noErr;
  }
  const DVFormat* format = dvFormatOf(description);
  if (!format) return noSuchExtension;
  constexpr std::uint16_t unspecified = 2;
  // A stated gamma has to win over the table's transfer function, and gammaOf heeds it only for
  // code 2. 'dvc ' with a 'gama' extension thus gives (6,2,6) instead of (6,1,6).
  const bool statesGamma = extensionData(description, 'gama').has_value();
  *parameters = {'nclc', format->primaries, statesGamma ? unspecified : format->transferFunction,
                 format->matrix};
  return noErr;
}

OSErr icmImageDescriptionCreateICCProfile(ImageDescriptionHandle description, MRDataRef* profile) {
  if (!profile) return paramErr;
  *profile = nullptr;
  const auto stored = extensionData(description, 'colr');
  constexpr std::size_t head = sizeof(OSType);
  // The first four bytes are the type, and the profile proper follows them.
  if (stored && stored->starts_with("prof")) {
    *profile = MRDataCreate(nullptr, stored->data() + head, static_cast<MRIndex>(stored->size() - head));
    return *profile ? noErr : memFullErr;
  }
  // Stays 0 unless a level is found, which gammaOf reads as nothing stated.
  Fixed gamma = 0;
  GetImageDescriptionGammaLevel(description, &gamma);
  ColorParameters colors;
  if (getColorParameters(description, &colors) != noErr) {
    // This one gamma level is enough to assume HDTV colours, (1,1,1). With any other level and no
    // colour parameters there is nothing to build a profile on.
    if (gamma != largeVideoGamma) return noSuchProperty;
    colors = {'nclc', 1, 1, 1};
  }
  const Owned<MRMutableDictionaryRef> display = describeDisplay(colors, gamma);
  const OwnedHandle bytes(QRMemNewHandle(0));
  if (!display || !bytes) return profileNotMade;
  if (const OSErr error = makeProfile(display, bytes)) return error;
  *profile = MRDataCreate(nullptr, *Handle{bytes}, static_cast<MRIndex>(QRMemGetHandleSize(bytes)));
  return *profile ? noErr : profileNotMade;
}

OSErr createColorSpace(ImageDescriptionHandle description, PVColorSpaceRef* space) {
  *space = nullptr;
  MRDataRef profile;
  if (const OSErr error = icmImageDescriptionCreateICCProfile(description, &profile)) return error;
  const Owned<PVDataProviderRef> provider(PVDataProviderCreateWithData(
      profile, MRDataGetBytes(profile), MRDataGetLength(profile), icmReleaseMRDataForPVDataProvider));
  // The provider takes over the reference to the profile and drops it through the callback.
  // Without a provider that callback cannot run, so the reference is released here.
  if (!provider) {
    MRRelease(profile);
    return profileNotMade;
  }
  // A minimum and a maximum for each of the three components.
  constexpr float ranges[] = {0, 1, 0, 1, 0, 1};
  *space = PVColorSpaceCreateICCBased(3, ranges, provider);
  return *space ? noErr : profileNotMade;
}

OSErr ICMCheckChromelProfileColorSpace(Handle profile, OSType* colorSpace, OSType pixelFormat,
                                       bool* matches) {
  constexpr Size offset = 16;
  // The four bytes from offset 16 of an ICC header name the colour space of the data, so at least
  // 20 bytes are needed.
  if (!profile || !*profile || QRMemGetHandleSize(profile) < offset + Size{sizeof(OSType)}) return paramErr;
  const OSType colors = *reinterpret_cast<const Big<OSType>*>(*profile + offset);
  if (colorSpace) *colorSpace = colors;
  // colorSpaceOf gives 0 for video and unknown formats. Without the first test, a profile with 0
  // in that place would match them.
  if (matches) *matches = colors != 0 && colors == colorSpaceOf(pixelFormat);
  return noErr;
}
