/*
 * Chooses the component that can turn a data reference into a movie. One Search object serves one
 * call: it opens a data handler on the reference, then goes through file type, extension and MIME
 * type in the handler's order until a key yields an importer. Candidates of one key compete by the
 * confidence they report. If no key yields one, a still image is tried, and last the text importer
 * remembered on the way. What kept an importer from judging is noted in lacksData_ and shortage_,
 * which matter only while nothing has been found.
 */
#include "moviefile/open/importer_choice.h"

#include <string>
#include <string_view>

#include "foundation/data_handlers.h"
#include "foundation/declared_types.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/pascal_text.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/graphics_importers.h"
#include "moviefile/open/arriving_data.h"
#include "moviefile/open/importers.h"
#include "moviefile/open/known_data.h"
#include "moviefile/open/mime_types.h"

namespace {

// Ten characters are compared, the length of "text/plain", so that parameters may follow:
// "text/plain; charset=utf-8" counts as well.
bool isPlainText(std::string_view mimeType) { return isSameText(mimeType.substr(0, 10), "text/plain"); }

class Search {
 public:
  Search(OSType dataRefType, Handle dataRef, std::uint32_t flags)
      : dataRefType_(dataRefType), dataRef_(dataRef), flags_(flags) {
    // These flags an importer must have. A bit that is in mask_ but not in required_ must be
    // clear, which is how the Component Manager compares them: with flags 0, importsInPlace has to
    // be set and importsOnlyWhenNamed has to be clear.
    required_ =
        (flags & choiceMayMakeFiles ? 0u : importsInPlace) | (flags & choiceOfFirst ? importsFirst : 0u);
    mask_ = required_ | (flags & choiceIsAutomatic ? importsAggressively : 0u) | importsOnlyWhenNamed;
  }

  OSErr run(Component* importer) {
    OSErr error = openHandler();
    if (error == noErr) error = searchByKeys();
    // An importer that could not judge yet may still be the right one, so the caller hears of it
    // before an image or plain text is settled on.
    if (error == noErr && !best_ && lacksData_) error = dataStillArriving;
    if (error == noErr && !best_) error = searchForImage();
    if (error != noErr) return error;
    *importer = best_ ? best_ : textImporter_;
    // A shortage is told only when nothing was found at all; an importer found in spite of it is a
    // success.
    return *importer ? noErr : shortage_ ? shortage_ : OSErr{noHandlerFound};
  }

 private:
  OSErr openHandler() {
    Component handler = nullptr;
    OSErr error = chooseDataHandler(dataRef_, dataRefType_, dataRefCanRead, &handler);
    if (error != noErr) return isShortage(error) ? error : OSErr{noHandlerFound};
    error = OpenAComponent(handler, handler_.out());
    if (error == noErr) error = static_cast<OSErr>(DataHSetDataRef(handler_, dataRef_));
    if (error == noErr) DataHSetTimeHints(handler_, 1, 30, 600, 0, 0x7FFFFFFF);
    return error;
  }

  OSErr searchByKeys() {
    OSType keys[3] = {'ftyp', 'fext', 'mime'};
    OwnedHandle wished;
    if (DataHGetFileTypeOrdering(handler_, wished.out()) == noErr && wished) {
      const auto order = rowsIn<const OSType>(wished);
      if (!order.empty()) {
        // The handler's order replaces the default as a whole. Places it does not fill become 0,
        // which matches no key: an order of 'mime' alone gives 'mime', 0, 0, and neither file type
        // nor extension is searched.
        for (std::size_t i = 0; i < std::size(keys); ++i) keys[i] = i < order.size() ? order[i] : 0;
      }
    }
    // Read before the keys and whatever the flags say, because the searches by file type and MIME
    // type look at the extension too.
    dropError("it has none then", KMGetDataHandlerTargetNameExtension(handler_, 'TEXT', &extension_));
    // Unpacks the characters from the highest byte down to the first blank or zero: 'mp3 ' becomes
    // "mp3".
    for (int shift = 24; shift >= 0; shift -= 8) {
      const char letter = static_cast<char>(extension_ >> shift);
      if (letter == 0 || letter == ' ') break;
      extensionText_ += letter;
    }
    for (OSType key : keys) {
      OSErr error = noErr;
      if (key == 'ftyp' && !(flags_ & choiceWithoutFileType)) error = searchByFileType();
      if (key == 'fext' && !(flags_ & choiceWithoutExtension)) error = searchByExtension();
      if (key == 'mime' && !(flags_ & choiceWithoutMIMEType)) error = searchByMIMEType();
      // The first key with a result ends the search, so confidence is not compared across keys. A
      // remembered text importer is no result, and the next key is asked.
      if (error != noErr || best_) return error;
    }
    return noErr;
  }

  OSErr searchByFileType() {
    OSType type = 0;
    if (DataHGetHaldenOSFileType(handler_, &type) != noErr || type == 0) return noErr;
    // Much is stored as text that is something else, which an extension can tell.
    const bool mayBeAnything = (type == 'TEXT' || type == 'utxt') && extension_ != 0;
    // With subtypeIsExtension in the mask alone, importers whose subtype is an extension are left
    // out. searchByExtension requires the same bit.
    for (Component importer : findImporters(type, required_, mask_ | subtypeIsExtension)) {
      if (!isEligible(importer)) continue;
      if (mayBeAnything) {
        // The first one is kept as a last resort, without being weighed, so that the other keys
        // can still find something better.
        if (!textImporter_) textImporter_ = importer;
        return noErr;
      }
      if (const OSErr error = weigh(importer)) return error;
    }
    return noErr;
  }

  OSErr searchByExtension() {
    if (extension_ == 0) return noErr;
    for (Component importer :
         findImporters(extension_, required_ | subtypeIsExtension, mask_ | subtypeIsExtension)) {
      if (!isEligible(importer)) continue;
      if (const OSErr error = weigh(importer)) return error;
    }
    return noErr;
  }

  OSErr getMIMEType(std::string* type) {
    Str255 text = {};
    ComponentResult result = 0;
    if (flags_ & choiceDoesNotBlock) {
      result = DataHGetMIMETypeAsync(handler_, text, nullptr, 0);
      // Only a handler that lacks this call is asked the way that may wait. Other failures end the
      // whole search, since asking again could block.
      if (result != noErr && !notImplemented(result)) return static_cast<OSErr>(result);
    }
    if (!(flags_ & choiceDoesNotBlock) || notImplemented(result)) result = DataHGetMIMEType(handler_, text);
    // Having no MIME type is no failure: the type stays empty and the extension can still match.
    if (result != noErr) return noErr;
    *type = stringOf(text);
    bool saysNothing = false;
    std::uint32_t size = sizeof saysNothing;
    dropError("most types say nothing of it",
              KMGetMIMETypeInfo_priv(type->data(), text[0], 'dumb', &saysNothing, &size));
    if (saysNothing) type->clear();
    return noErr;
  }

  OSErr searchByMIMEType() {
    std::string type;
    if (const OSErr error = getMIMEType(&type)) return error;
    if (type.empty() && extension_ == 0) return noErr;
    for (const ImporterResource& one :
         importerResources('mime', required_ | declaresMIMETypes, mask_ | declaresMIMETypes)) {
      if (!isEligible(one.importer)) continue;
      const HandleLock lock(one.resource);
      const OSType match = findDeclared(one.resource, type, extensionText_, MIMEParameters::mayFollow);
      // Plain text is a last resort here too, but a match other than by MIME type is weighed even
      // when the type is text/plain.
      if (match == 'mime' && isPlainText(type)) {
        if (!textImporter_) textImporter_ = one.importer;
      } else if (match != 0) {
        if (const OSErr error = weigh(one.importer)) return error;
      }
    }
    return noErr;
  }

  bool isEligible(Component importer) const {
    const std::uint32_t flags = importerFlags(importer);
    if (flags & importsDataRefs) return true;
    // Importers that take only files can be used when the reference is an alias, from which a file
    // can be found.
    return dataRefType_ == 'alis' && !(flags_ & choiceWithoutFileImporters) && flags & importsFiles;
  }

  // Keeps the importer when it is surer of the data than the best one so far.
  OSErr weigh(Component importer) {
    const std::uint32_t flags = importerFlags(importer);
    // An importer that does not validate counts with 1, just enough to beat the initial 0.
    std::uint8_t confidence = 1;
    if (flags & validatesDataRefs) {
      OwnedInstance instance;
      OSErr error = OpenAComponent(importer, instance.out());
      if (error == noErr && flags_ & choiceDoesNotBlock && flags & importsWithoutBlocking) {
        MovieImportSetDontBlock(instance, true);
      }
      if (error == noErr) {
        error = static_cast<OSErr>(MovieImportValidateDataRef(instance, dataRef_, dataRefType_, &confidence));
      }
      if (error == componentNotThreadSafeErr) return error;
      // The others are still asked, as one of them may recognise the data already.
      if (error == dataStillArriving) {
        lacksData_ = true;
        return noErr;
      }
      if (isShortage(error)) shortage_ = error;
    }
    // On a tie the earlier one stays: with 1, 128 and 128 the second importer is kept.
    if (confidence > confidence_) {
      confidence_ = confidence;
      best_ = importer;
    }
    return noErr;
  }

  // A still image is a movie of one picture when there is an importer that makes it one.
  OSErr searchForImage() {
    if (flags_ & (choiceOfFirst | choiceWithoutImages)) return noErr;
    bool isIncomplete = false;
    if (flags_ & choiceDoesNotBlock && askWhetherIncomplete(handler_, &isIncomplete) == noErr && isIncomplete)
      return dataStillArriving;  // pictures are read whole
    const std::uint32_t how = (flags_ & choiceTriesAllImages ? 0u : withoutTryingAll) |
                              (flags_ & choiceWithoutFileType ? withoutFileType : 0u) |
                              (flags_ & choiceWithoutExtension ? withoutExtension : 0u) |
                              (flags_ & choiceWithoutMIMEType ? withoutMIMEType : 0u);
    OwnedInstance image;
    // The instance only shows that the picture can be read and is closed on return. The result is
    // a movie importer of subtype 'grip'.
    const OSErr error = GetGraphicsImporterForDataRefWithFlags(dataRef_, dataRefType_, image.out(), how);
    if (isShortage(error)) shortage_ = error;
    // Other failures count as "no picture", and run falls back on the text importer.
    if (error != noErr) return error == componentNotThreadSafeErr ? error : OSErr{noErr};
    const std::uint32_t inPlace = flags_ & choiceMayMakeFiles ? 0u : importsInPlace;
    const ComponentDescription wanted = importerDescription(
        'grip', inPlace, inPlace | (flags_ & choiceIsAutomatic ? importsAggressively : 0u));
    best_ = FindNextComponent(nullptr, &wanted);
    return noErr;
  }

  const OSType dataRefType_;
  const Handle dataRef_;
  const std::uint32_t flags_;
  std::uint32_t required_, mask_;
  OwnedInstance handler_;
  OSType extension_ = 0;
  std::string extensionText_;
  Component best_ = nullptr, textImporter_ = nullptr;
  std::uint8_t confidence_ = 0;
  bool lacksData_ = false;  // so that an importer could not tell whether it is its own
  OSErr shortage_ = noErr;  // the same for memory and open files
};

}  // namespace

OSErr GetMovieImporterForDataRef_priv(OSType dataRefType, Handle dataRef, std::uint32_t flags,
                                      Component* importer) {
  if (dataRefType == 0 || !dataRef || !importer) return paramErr;
  return Search(dataRefType, dataRef, flags).run(importer);
}
