// Choosing importers for a file by its type and name.
#include "foundation/file_names.h"
#include "host/aliases.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/graphics_importers.h"
#include "movie/process_properties.h"
#include "moviefile/files/open_files.h"
#include "moviefile/open/from_file.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/importing.h"
#include "moviefile/security_policy.h"

namespace {

class FileImporterSearch {
 public:
  FileImporterSearch(Movie* movie, const FSRef* file, std::uint32_t flags, bool first,
                     const MovieCreationOptions* options)
      : movie_(movie), file_(file), flags_(flags), first_(first), options_(options) {
    wanted_ = importsFiles | importsInPlace | (first ? importsFirst : 0u);
  }

  // noErr, or the first error that says something.
  OSErr run(OSErr previousError) {
    Component textImporter = nullptr;
    OSErr error = prepare();
    if (error == noErr) error = tryType(&textImporter);
    if (error == goOn) error = tryExtension();
    if (error == goOn && !first_) error = tryImage();
    if (error == goOn && !first_ && textImporter) error = import(textImporter, 0);
    if (error != goOn) return error;
    return reason_ != noErr ? reason_ : previousError;
  }

 private:
  static constexpr OSErr goOn = 1;

  OSErr prepare() {
    HFSUniStr255 name;
    FSCatalogInfo info;
    OSErr error = FSGetCatalogInfo(file_, catalogFilewellInfo, &info, &name, &spec_, nullptr);
    if (error == noErr) error = FSNewAliasMinimal(file_, alias_.out());
    if (error != noErr) return error;
    type_ = info.filewell.type;
    const OpenFiles files;
    const OpenFileRecord* const open = files.find(*file_);
    if (open && open->hasCachedFileType) type_ = open->cachedFileType;
    if (type_ == 0) type_ = '????';
    const Owned<MRStringRef> text(MRStringCreateWithCharacters(nullptr, name.unicode, name.length));
    return KMGetFileNameExtensionMRString(text, 'TEXT', &extension_);
  }

  OSErr tryType(Component* textImporter) {
    Component importer = nullptr;
    const OSErr error = choose(type_, 0, &importer);
    if (error != noErr) return error;
    // Much is stored as text that is something else.
    if (importer && (type_ == 'TEXT' || type_ == 'utxt')) {
      *textImporter = importer;
      return goOn;
    }
    return import(importer, type_);
  }

  OSErr tryExtension() {
    if (extension_ == 0) return goOn;
    Component importer = nullptr;
    const OSErr error = choose(extension_, subtypeIsExtension, &importer);
    return error == noErr ? import(importer, extension_) : error;
  }

  OSErr tryImage() {
    if (processHas('spot')) return goOn;
    OwnedInstance image;
    const OSErr error = GetGraphicsImporterForDataRefWithFlags(alias_, 'alis', image.out(), 0);
    if (error == componentNotThreadSafeErr) return error;
    if (error != noErr) return goOn;
    const ComponentDescription wanted =
        importerDescription('grip', importsFiles | importsInPlace, importsFiles | importsInPlace);
    return import(FindNextComponent(nullptr, &wanted), 0);
  }

  // The importer that is surest of the file, or NULL.
  OSErr choose(OSType subtype, std::uint32_t more, Component* best) {
    std::uint8_t highest = 0;
    for (Component importer : findImporters(subtype, wanted_ | more, wanted_ | more)) {
      std::uint8_t confidence = 1;
      if (const OSErr error = validate(importer, &confidence)) return error;
      if (confidence <= highest) continue;
      highest = confidence;
      *best = importer;
    }
    return noErr;
  }

  OSErr validate(Component importer, std::uint8_t* confidence) {
    const std::uint32_t can = importerFlags(importer);
    if (!(can & (validatesDataRefs | validatesFiles))) return noErr;
    std::int32_t refusal = noErr;
    const KMSecurityPolicy policy = options_ ? options_->securityPolicy : nullptr;
    if (!KMSecurityPolicyCanUseDataRef(policy, alias_, 'alis', &refusal)) return static_cast<OSErr>(refusal);
    if (can & validatesDataRefs) {
      const ComponentResult error = MovieImportValidateDataRef(importer, alias_, 'alis', confidence);
      return error == componentNotThreadSafeErr ? OSErr{componentNotThreadSafeErr} : OSErr{noErr};
    }
    constexpr std::uint8_t quiteSure = 128;
    bool isValid = false;
    const ComponentResult error = MovieImportValidate(importer, &spec_, nullptr, &isValid);
    *confidence = isValid ? quiteSure : std::uint8_t{0};
    return error == componentNotThreadSafeErr ? OSErr{componentNotThreadSafeErr} : OSErr{noErr};
  }

  OSErr import(Component importer, OSType subtype) {
    constexpr OSErr isNoComponent = -32767, noSuchMovie = -2092;
    if (!importer) return goOn;
    const OSErr error = newMovieFromFileFromComponent(movie_, importer, file_, flags_, options_);
    if (error == noErr || endsSearch(error)) return error;
    const bool saysNothing = error == plugInLacksCall || error == isNoComponent ||
                             (subtype == 'MOV ' && (error == noSuchMovie || error == paramErr));
    if (reason_ == noErr && !saysNothing) reason_ = error;
    return goOn;
  }

  Movie* const movie_;
  const FSRef* const file_;
  const std::uint32_t flags_;
  const bool first_;
  const MovieCreationOptions* const options_;
  std::uint32_t wanted_;
  OwnedHandle alias_;
  FSSpec spec_;
  OSType type_ = 0, extension_ = 0;
  OSErr reason_ = noErr;
};

}  // namespace

OSErr getNewMovieFromFileUsingImporters(Movie* movie, const FSRef* file, std::uint32_t flags, bool first,
                                        OSErr previousError, const MovieCreationOptions* options) {
  return FileImporterSearch(movie, file, flags, first, options).run(previousError);
}
