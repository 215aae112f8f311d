// Where the listed movies lie, when that is said by URLs.
#include <cstring>

#include "editing/reference_movies/choices.h"
#include "foundation/data_handlers.h"
#include "host/mirel/string.h"
#include "host/text.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"

namespace {

// Takes over the string, so the result of a Copy call can be passed straight in. NULL, or text
// that can't be put into the 256 bytes, gives an empty string. Only A to Z are changed, whatever
// the locale.
std::string inSmallLetters(MRStringRef text) {
  const Owned<MRStringRef> owned(text);
  char bytes[256] = {};
  if (!text || !MRStringGetCString(text, bytes, sizeof bytes, encodingUTF8)) return {};
  std::string small = bytes;
  for (char& letter : small) {
    if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
  }
  return small;
}

}  // namespace

Owned<MRURLRef> urlFrom(const char* bytes, std::size_t size, MRURLRef base) {
  // Stops at the zero or at size, whichever comes first, so the bytes need no zero.
  const auto length = static_cast<MRIndex>(strnlen(bytes, size));
  return Owned<MRURLRef>(MRURLCreateWithBytes(nullptr, bytes, length, encodingUTF8, base));
}

Owned<MRURLRef> kmGetReferenceBaseURL(const PublicMovieReadState* source) {
  if (!source || !source->parentDataRef) return {};
  OwnedHandle converted;
  Handle url = source->parentDataRef;
  // Another kind of reference is turned into a URL by its data handler. The result is owned here,
  // whereas a 'url ' handle remains the source's.
  if (source->parentDataRefType != 'url ') {
    OwnedInstance handler;
    if (OpenADataHandler_priv(url, source->parentDataRefType, nullptr, 0, nullptr, dataRefCanRead,
                              handler.out()) != noErr ||
        DataHGetDataRefAsType(handler, 'url ', converted.out()) != noErr || !converted) {
      return {};
    }
    url = converted;
  }
  // The parent's handle holds bare text, without the head that a choice's data reference has.
  return urlFrom(*url, static_cast<std::size_t>(QRMemGetHandleSize(url)), nullptr);
}

Owned<MRURLRef> urlOf(const MovieChoice& choice, MRURLRef base) {
  const MovieChoice::Head head = choice.head();
  if (head.type != 'url ') return {};
  // The head's size was checked against the handle when the choice was read.
  return urlFrom(*Handle{choice.dataRef} + sizeof head, head.size, base);
}

OSErr kmMRURLToHandle(MRURLRef url, Handle* dataRef) {
  // The reference goes on without the base.
  const Owned<MRURLRef> whole(url ? MRURLCopyAbsoluteURL(url) : nullptr);
  // Falls back to the URL as given when no absolute one could be made.
  return KMNewDataReferenceFromMRURL(whole ? whole.get() : url, keepFileURL, dataRef, nullptr);
}

// Opens a data handler on the URL and asks it whether loading is done. Any failure on the way
// counts as not cached, so the movie is then judged by the connection's speed.
bool kmIsUrlHttpCached(MRURLRef url) {
  OwnedHandle dataRef;
  OwnedInstance handler;
  bool isThere = false;
  return kmMRURLToHandle(url, dataRef.out()) == noErr &&
         OpenADataHandler_priv(dataRef, 'url ', nullptr, 0, nullptr, dataRefCanRead, handler.out()) ==
             noErr &&
         KMGetComponentProperty(handler, 'inet', 'done', sizeof isThere, &isThere, nullptr) == noErr &&
         isThere;
}

// Callers compare the result with "http" or "file", which works only in small letters.
std::string schemeOf(MRURLRef url) { return inSmallLetters(MRURLCopyScheme(url)); }
std::string hostOf(MRURLRef url) { return inSmallLetters(MRURLCopyHostName(url)); }
