/*
 * Finds and opens the importer that can read an image, given a data reference or a file. A Search
 * opens a data handler on the reference first, because the file type, name and MIME type are asked
 * of that handler. It then tries candidates from the narrowest hint to the broadest and keeps the
 * first that takes the data. The entry points lead to GetGraphicsImporterForDataRefWithFlags,
 * which searches again whenever the importer found names another reference to read instead. The
 * caller owns the importer that ends this chain.
 */
#include "kinemo/graphics_importers.h"

#include <string>
#include <string_view>

#include "foundation/data_handlers.h"
#include "foundation/declared_types.h"
#include "host/aliases.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/importers.h"

namespace {

// Stands in the masks below but not among the wanted flags, so components with this bit set are
// passed over.
constexpr std::uint32_t isNeverChosen = 0x1;

// A file may stand for another one, which may do the same.
constexpr int longestWay = 8;

// One search for one reference. An empty importer_ means that nothing is chosen yet, and the steps
// go on only while it is empty. The reference is borrowed, so the caller has to keep it alive
// during the search.
class Search {
 public:
  Search(Handle dataRef, OSType type) : dataRef_(dataRef), type_(type) {}

  OSErr run(std::uint32_t flags);
  // Until this is called the importer belongs to the Search and goes with it.
  ComponentInstance release() { return importer_.release(); }
  // Whether the importer reads something else in place of the reference.
  bool isAlias(OwnedHandle* other, OSType* type) const {
    // An answer of noErr without a handle counts as no alias, so the next search does not start
    // from a null reference.
    return GraphicsImportGetAliasedDataReference(importer_, other->out(), type) == noErr && *other;
  }

 private:
  OSErr openHandler();
  std::string fileExtension() const;
  std::string mimeType() const;
  OSErr tryFirst(OSType subtype, std::uint32_t flags);
  OSErr tryByExtension(std::string_view extension);
  OSErr tryDeclared(std::string_view extension);
  OSErr tryAll();
  OSErr attempt(Component importer, bool isValidAtFirst);
  OSErr whyNothingFits() const;

  const Handle dataRef_;
  const OSType type_;
  OwnedInstance handler_, importer_;
};

// Has to succeed before the other steps, since they put their questions to handler_.
OSErr Search::openHandler() {
  Component handler = nullptr;
  OSErr error = chooseDataHandler(dataRef_, type_, dataRefCanRead, &handler);
  if (error == noErr) error = OpenAComponent(handler, handler_.out());
  if (error == noErr) error = static_cast<OSErr>(DataHSetDataRef(handler_, dataRef_));
  // The answer is not looked at: a handler that does not take the hints still serves the search.
  if (error == noErr) DataHSetTimeHints(handler_, 1, 30, 600, 0, 0x7FFFFFFF);
  return error;
}

std::string Search::fileExtension() const {
  Str255 name{};
  if (DataHGetFileName(handler_, name) != noErr) return {};
  const std::string_view text = charactersOf(name);
  const std::size_t dot = text.rfind('.');
  // Only the part after the last dot counts: "a.tar.gz" gives "gz". No dot, or a dot at the end,
  // gives an empty string, which the later steps take as no extension.
  return dot == std::string_view::npos ? std::string() : std::string(text.substr(dot + 1));
}

std::string Search::mimeType() const {
  Str255 type{};
  if (DataHGetMIMEType(handler_, type) != noErr) return {};
  return stringOf(type);
}

// Keeps the importer when it takes the data. Only a refusal to run on this thread is an error.
OSErr Search::attempt(Component importer, bool isValidAtFirst) {
  // Owns the candidate on every way out, so one that fails goes with this variable unless it is
  // moved to importer_.
  OwnedInstance instance;
  // The value given at first stands when the importer does not implement validation.
  std::uint8_t isValid = isValidAtFirst;
  OSErr error = OpenAComponent(importer, instance.out());
  if (error == noErr) error = static_cast<OSErr>(GraphicsImportSetDataReference(instance, dataRef_, type_));
  if (error == noErr) {
    const ComponentResult answer = GraphicsImportValidate(instance, &isValid);
    // One that does not look is believed where something else speaks for it.
    if (!notImplemented(answer)) error = static_cast<OSErr>(answer);
  }
  if (error == noErr && isValid) importer_ = std::move(instance);
  // Other errors are dropped so that the search goes on to the next candidate; the caller sees
  // from importer_ whether this one was kept.
  return error == componentNotThreadSafeErr ? error : OSErr{noErr};
}

OSErr Search::tryFirst(OSType subtype, std::uint32_t flags) {
  // subtypeIsExtension is in the mask, so flags of 0 match only components without it. This keeps
  // a file type from matching a component whose subtype is an extension, and the reverse.
  const ComponentDescription wanted{'grip', subtype, 0, flags, subtypeIsExtension | isNeverChosen};
  const Component first = FindNextComponent(nullptr, &wanted);
  // Only the first match is tried, and finding none is no error. It is believed without validation
  // because its subtype fits.
  return first ? attempt(first, true) : OSErr{noErr};
}

OSErr Search::tryByExtension(std::string_view extension) {
  if (extension.empty() || extension.size() > 4) return noErr;
  // A Pascal string of length 4, filled with spaces: "jpg" becomes 'JPG ' after the copy and
  // UpperString. Longer extensions were turned away above, as they would not fit a subtype.
  Str255 code{4, ' ', ' ', ' ', ' '};
  extension.copy(reinterpret_cast<char*>(code + 1), extension.size());
  UpperString(code, true);
  // Skips the length byte and reads the four characters as big-endian, so the code is the same on
  // any host.
  return tryFirst(*reinterpret_cast<const Big<OSType>*>(code + 1), subtypeIsExtension);
}

OSErr Search::tryDeclared(std::string_view extension) {
  const std::string type = mimeType();
  if (type.empty() && extension.empty()) return noErr;
  // With subtype 0 and only these flags in the mask, the loop visits the importers that declare
  // MIME types.
  const ComponentDescription wanted{'grip', 0, 0, declaresMIMETypes, declaresMIMETypes | isNeverChosen};
  for (Component next = nullptr; !importer_ && (next = FindNextComponent(next, &wanted));) {
    OwnedHandle declared;
    // The list is first sought as a resource, which needs no open instance. Only without one is
    // the importer opened and asked.
    if (GetComponentPublicResource(next, 'mime', 1, declared.out()) != noErr) {
      OwnedInstance instance;
      const OSErr error = OpenAComponent(next, instance.out());
      if (error == componentNotThreadSafeErr) return error;
      // An importer that cannot tell its types is skipped, while a refusal to run on this thread
      // ends the step above.
      if (error != noErr || GraphicsImportGetMIMETypeList(instance, declared.out()) != noErr) continue;
    }
    if (findDeclared(declared, type, extension, MIMEParameters::count) == 0) continue;
    if (const OSErr error = attempt(next, true)) return error;
  }
  return noErr;
}

// The last resort: here the data alone decides. Validation starts from false, so an importer that
// does not implement it is not accepted.
OSErr Search::tryAll() {
  const ComponentDescription wanted{'grip', 0, 0, validatesFiles, validatesFiles | isNeverChosen};
  OSErr refusal = noErr;
  for (Component next = nullptr; !importer_ && (next = FindNextComponent(next, &wanted));) {
    // A refusal is remembered and not returned at once, since a later importer may still take the
    // data. It is reported only if none does.
    if (const OSErr error = attempt(next, false)) refusal = error;
  }
  return importer_ ? OSErr{noErr} : refusal;
}

// Nobody takes data that cannot be read, as when its server does not have it.
OSErr Search::whyNothingFits() const {
  std::int64_t size = 0;
  ComponentResult reading = DataHOpenForRead(handler_);
  if (reading == noErr) reading = DataHGetFileSizeAsync(handler_, &size, nullptr, 0);
  // Data still on its way, or a handler that cannot answer, does not count as a failure to read.
  // The result is then noHandlerFound; otherwise it is the reading error itself.
  const bool isRead = reading == noErr || reading == dataStillArriving || notImplemented(reading);
  return isRead ? OSErr{noHandlerFound} : static_cast<OSErr>(reading);
}

OSErr Search::run(std::uint32_t flags) {
  OSErr error = openHandler();
  if (error != noErr) return error;
  OSType fileType = 0;
  // A file type of 0 means that there is none, and a failed question is treated the same way.
  if (!(flags & withoutFileType) && DataHGetHaldenOSFileType(handler_, &fileType) == noErr && fileType != 0) {
    error = tryFirst(fileType, 0);
  }
  // Read even when withoutExtension is set, because tryDeclared compares it too.
  const std::string extension = fileExtension();
  if (error == noErr && !importer_ && !(flags & withoutExtension)) error = tryByExtension(extension);
  if (error == noErr && !importer_ && !(flags & withoutMIMEType)) error = tryDeclared(extension);
  if (error == noErr && !importer_ && !(flags & withoutTryingAll)) error = tryAll();
  if (error != noErr) return error;
  if (!importer_) return whyNothingFits();
  // An error here is the result of the whole run, although an importer was found; the importer
  // then goes with the Search.
  return static_cast<OSErr>(GraphicsImportSetDataReference(importer_, dataRef_, type_));
}

}  // namespace

OSErr GetGraphicsImporterForDataRefWithFlags(Handle dataRef, OSType type, ComponentInstance* importer,
                                             std::uint32_t flags) {
  InitCodecManager();
  if (!importer) return paramErr;
  *importer = nullptr;
  if (!dataRef || type == 0) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    OwnedHandle aliased;
    // Bounds references that lead to each other in a circle. Seven aliases and then a real image
    // take eight searches and succeed; an eighth alias ends in noHandlerFound.
    for (int i = 0; i < longestWay; ++i) {
      Search search(dataRef, type);
      if (const OSErr error = search.run(flags)) return error;
      OwnedHandle other;
      OSType otherType = 0;
      if (!search.isAlias(&other, &otherType)) {
        *importer = search.release();
        return noErr;
      }
      // Keeps the new reference alive for the next turn, as other goes out of scope at the end of
      // this one.
      aliased = std::move(other);
      type = otherType;
      dataRef = aliased;
    }
    return noHandlerFound;
  });
}

OSErr GetGraphicsImporterForDataRef(Handle dataRef, OSType type, ComponentInstance* importer) {
  return GetGraphicsImporterForDataRefWithFlags(dataRef, type, importer, 0);
}

OSErr GetGraphicsImporterForFileWithFlags(const FSSpec* file, ComponentInstance* importer,
                                          std::uint32_t flags) {
  InitCodecManager();
  if (!importer) return paramErr;
  *importer = nullptr;
  // name[0] is the length byte, and a name in an FSSpec has room for 63 characters.
  if (!file || file->name[0] > 63) return paramErr;
  OwnedHandle alias;
  if (const OSErr error = NewAliasMinimal(file, alias.out())) return error;
  return GetGraphicsImporterForDataRefWithFlags(alias, 'alis', importer, flags);
}

OSErr GetGraphicsImporterForFile(const FSSpec* file, ComponentInstance* importer) {
  return GetGraphicsImporterForFileWithFlags(file, importer, 0);
}
