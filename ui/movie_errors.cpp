/*
 * Keeps lists of errors, one for each valid movie and one per thread for errors without a movie.
 * An error number becomes text through 'kmer' resources, the component's before the library's, and
 * the marks in that text are then filled in. In the list an error is five atoms of different types
 * under the root that share one index, so whatever adds or removes one of them has to do so for
 * all five. Higher kinds come first. A list is made when it is first asked for and stays until it
 * is cleared.
 */
#include "ui/movie_errors.h"

#include <cstring>
#include <string_view>

#include "foundation/app_globals.h"
#include "foundation/atoms.h"
#include "foundation/resource_file.h"
#include "foundation/thread_storage.h"
#include "host/big.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "kinemo/errors.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "ui/dialog_drawing.h"

namespace {

constexpr std::int16_t mostErrors = 64;

// Where the list is kept; NULL when there is no such place.
KMAtomContainer* placeOfList(Movie movie) {
  // A movie that is not valid has no list at all; its errors do not fall back to the thread's.
  if (movie) return isValid(movie) ? &(*movie)->info.errorList : nullptr;
  return GetAppGlobals_priv() ? &MoviesGetPerThreadStorage()->movieErrorList : nullptr;
}

// The entries of a resource 'kmer', after their number: error, kind and three Pascal strings each, and zeros
// up to the next multiple of four.
class Texts {
 public:
  // The bytes are only viewed, not copied, so the handle has to outlive this object. The texts
  // that `find` returns are copies.
  explicit Texts(Handle resource) : bytes_(bytesIn(resource)) {}

  // Entry 1 of the library's table is for every error that was not found before it.
  std::optional<ErrorText> find(std::int32_t number, bool isLibrary) {
    // Stays 0 when the resource is too short even for the number, and then no entry is read.
    // Reading goes on from `place_`, so an object is good for one search.
    std::int32_t count = 0;
    read(&count);
    for (; isWhole_ && count > 0; --count) {
      std::int32_t found = 0;
      ErrorText text{};
      read(&found);
      read(&text.kind);
      // The strings have to be read in this order. The third one is read only to get past it.
      text.message = readText();
      text.details = readText();
      readText();
      // An entry from 4 with a message of four characters and two empty strings has its numbers up
      // to 12 and its strings up to 19, so the next one begins at 20. A place that is already a
      // multiple of four stays.
      place_ = (place_ + 3) / 4 * 4;
      constexpr std::int32_t general = 1;
      // An entry that was cut off may have the right number but lacks texts, so it does not count.
      if (isWhole_ && (found == number || (isLibrary && found == general))) return text;
    }
    return {};
  }

 private:
  // Once something does not fit, `isWhole_` stays false and later reads change nothing. So `find`
  // may read a whole entry and test only once.
  void read(std::int32_t* value) {
    Big<std::int32_t> stored;
    isWhole_ = isWhole_ && place_ + sizeof stored <= bytes_.size();
    if (!isWhole_) return;
    std::memcpy(&stored, &bytes_[place_], sizeof stored);
    *value = stored;
    place_ += sizeof stored;
  }
  std::string readText() {
    isWhole_ = isWhole_ && place_ < bytes_.size();
    // Without the cast a length above 127 could come out negative where char is signed, and so
    // become a huge size.
    const std::size_t length = isWhole_ ? static_cast<std::uint8_t>(bytes_[place_]) : 0;
    isWhole_ = isWhole_ && place_ + 1 + length <= bytes_.size();
    if (!isWhole_) return {};
    const std::string text(bytes_.substr(place_ + 1, length));
    place_ += 1 + length;
    return text;
  }

  const std::string_view bytes_;
  std::size_t place_ = 0;
  bool isWhole_ = true;
};

// Forgets a component whose own texts say nothing of the error.
std::optional<ErrorText> textFor(Component* component, std::int32_t number) {
  OwnedHandle own;
  // A component without such a resource skips this and stays the reporter. Only one whose table
  // was read in vain is set to NULL.
  if (*component && GetComponentPublicResource(*component, 'kmer', 1, own.out()) == noErr && own) {
    if (auto text = Texts(own).find(number, false)) return text;
    *component = nullptr;
  }
  constexpr std::int16_t id = -19096;
  OSErr error = noErr;
  const OwnedHandle general(KMGetDorvikResource_priv('kmer', id, 0, &error));
  return general ? Texts(general).find(number, true) : std::nullopt;
}

// Puts text 0 for ^0, text 1 for ^1 and so on: "No ^0 in ^1" with "sound" and "clip" becomes "No
// sound in clip". The marks are replaced one after the other, so a later mark inside an inserted
// text is replaced too.
void replaceMarks(std::string* text, const ErrorReplacements* replacements) {
  if (!replacements) return;
  Str255 changed;
  copyText(*text, changed);
  for (std::int32_t i = 0; i < replacements->count; ++i) {
    Str255 mark;
    copyText('^' + std::to_string(i), mark);
    ZeroStringSub(changed, mark, replacements->texts[i]);
  }
  *text = stringOf(changed);
}

// Stored byte for byte as the 'whos' atom and compared the same way, so a new field changes both
// the stored data and what counts as an equal error.
struct Reporter {
  Big<OSType> type, subtype, manufacturer;
  Big<std::int32_t> number;
};

// A missing atom gives zeros as well; callers cannot tell it from a stored 0.
template <typename Value>
Value valueAt(KMAtomContainer list, KMAtomType type, std::int16_t index) {
  Value value{};
  const KMAtom atom = KMFindChildByIndex_priv(list, rootAtom, type, index, nullptr);
  if (atom)
    dropError("0 when it has another size",
              KMCopyAtomDataToPtr_priv(list, atom, false, sizeof value, &value, nullptr));
  return value;
}

// Inserts before the first error of a lower kind, so equal kinds keep the order in which they
// came. With the kinds 3, 2, 2, 1 a new 2 gets index 4. A full list drops the new error and still
// answers noErr.
OSErr add(KMAtomContainer list, const ErrorText& text, const Reporter& reporter, bool keepsEqual) {
  const std::int16_t count = KMCountChildrenOfType_priv(list, rootAtom, 'errs');
  if (count >= mostErrors) return noErr;
  std::int16_t index = 0;  // behind all others
  for (const std::int16_t i : upTo(count)) {
    const auto other = valueAt<Reporter>(list, 'whos', i);
    // An equal error may lie anywhere, so the loop goes on after the index is found. Nothing has
    // been inserted yet when it returns here.
    if (!keepsEqual && std::memcmp(&other, &reporter, sizeof other) == 0) return noErr;
    if (index == 0 && valueAt<Big<std::int32_t>>(list, 'type', i) < text.kind) index = i;
  }
  // The length has to fit into the one byte in front, hence the limit of 255 characters.
  const auto pascal = [](const std::string& string) { return static_cast<char>(string.size()) + string; };
  const std::string message = pascal(text.message), details = pascal(text.details);
  const Big<std::int32_t> kind{text.kind};
  const struct {
    KMAtomType type;
    std::size_t size;
    const void* data;
  } parts[] = {{'errs', message.size(), message.data()},
               {'erre', details.size(), details.data()},
               {'type', sizeof kind, &kind},
               {'enum', sizeof reporter.number, &reporter.number},
               {'whos', sizeof reporter, &reporter}};
  OSErr error = noErr;
  for (const auto& part : parts) {
    if (error == noErr) {
      error = KMInsertChild_priv(list, rootAtom, part.type, 0, index, static_cast<std::int32_t>(part.size),
                                 part.data, nullptr);
    }
  }
  if (error == noErr) return noErr;
  // The i-th atoms must stay those of the i-th error.
  for (const auto& part : parts) {
    // The parts were inserted in this same order, so the first type that has not grown is the one
    // that failed, and those after it were never tried.
    if (KMCountChildrenOfType_priv(list, rootAtom, part.type) == count) break;
    // Index 0 has put the atom last: with four errors before, the new one is the fifth.
    const std::int16_t place = index ? index : static_cast<std::int16_t>(count + 1);
    dropError("it was just made",
              KMRemoveAtom_priv(list, KMFindChildByIndex_priv(list, rootAtom, part.type, place, nullptr)));
  }
  return error;
}

}  // namespace

std::optional<ErrorText> findErrorText(Component* component, std::int32_t number,
                                       const ErrorReplacements* replacements) {
  std::optional<ErrorText> text = textFor(component, number);
  if (!text) return text;
  replaceMarks(&text->message, replacements);
  replaceMarks(&text->details, replacements);
  return text;
}

OSErr addErrorText(KMAtomContainer list, MovieErrorKind kind, ConstStr255Param message) {
  // Byte 0 of the message is its length. These texts all have the same empty reporter, so without
  // `keepsEqual` a second one would be taken for a repetition and dropped.
  return add(list, {kind, std::string(message + 1, message + 1 + message[0]), {}}, {}, true);
}

// The container still belongs to the movie or the thread, so callers must not dispose of it. After
// a failure the place is NULL again, and the next call tries anew.
KMAtomContainer KMGetMovieErrorList_priv(Movie movie) {
  KMAtomContainer* const list = placeOfList(movie);
  if (!list) return nullptr;
  if (!*list && KMNewAtomContainer_priv(list) != noErr) *list = nullptr;
  return *list;
}

// A container that somebody got before is gone after this. The next request makes a new one.
OSErr KMClearMovieErrorList_priv(Movie movie) {
  KMAtomContainer* const list = placeOfList(movie);
  if (!list) return movie ? invalidMovie : noMoviesOnThread;
  if (*list) KMDisposeAtomContainer_priv(*list);
  *list = nullptr;
  return noErr;
}

OSErr KMAddMovieErrorWithFlags_priv(Movie movie, Component component, std::int32_t number,
                                    const ErrorReplacements* replacements, std::uint32_t flags) {
  KMAtomContainer const list = KMGetMovieErrorList_priv(movie);
  if (!list) return memFullErr;
  // Has to come before the component is described, because it may set the component to NULL. Then
  // the reporter has only the number, and its other fields are zeros.
  const std::optional<ErrorText> text = findErrorText(&component, number, replacements);
  if (!text) return noErr;
  ComponentDescription description{};
  if (component) GetComponentInfo(component, &description, nullptr);
  const Reporter reporter{description.type, description.subtype, description.manufacturer, number};
  return add(list, *text, reporter, flags & keepEqualMovieErrors);
}
OSErr KMAddMovieError_priv(Movie movie, Component component, std::int32_t number,
                           const ErrorReplacements* replacements) {
  return KMAddMovieErrorWithFlags_priv(movie, component, number, replacements, 0);
}

// Goes by the 'type' atoms, of which each error has one. Asking also makes the list if there was
// none; without a list the answer is 0.
std::int32_t KMCountMovieErrorsOfType_priv(Movie movie, std::int32_t kind) {
  KMAtomContainer const list = KMGetMovieErrorList_priv(movie);
  std::int32_t found = 0;
  for (std::int16_t i = list ? KMCountChildrenOfType_priv(list, rootAtom, 'type') : 0; i > 0; --i) {
    found += valueAt<Big<std::int32_t>>(list, 'type', i) == kind;
  }
  return found;
}
