#include "kinemo/text.h"

#include "entry/enter.h"
#include "foundation/text.h"

OSErr ITextGetString(KMAtomContainer container, KMAtom parent, std::int16_t region, std::int16_t* found,
                     Str255 text) {
  return enter(ITextGetString_priv, container, parent, region, found, text);
}
OSErr ITextAddString(KMAtomContainer container, KMAtom parent, std::int16_t region, ConstStr255Param text) {
  return enter(ITextAddString_priv, container, parent, region, text);
}
OSErr ITextRemoveString(KMAtomContainer container, KMAtom parent, std::int16_t region, std::uint32_t flags) {
  return enter(ITextRemoveString_priv, container, parent, region, flags);
}
Size KMReEncodeTextBuff(const void* from, void* to, Size length, Size room, TextEncoding source,
                        TextEncoding destination) {
  return enter(KMReEncodeTextBuff_priv, from, to, length, room, source, destination);
}
OSErr KMReEncodeTextHandle(Handle text, TextEncoding source, TextEncoding destination) {
  return enter(KMReEncodeTextHandle_priv, text, source, destination);
}
OSErr KMReEncodeTextHandleToNative(Handle text, TextEncoding source) {
  return enter(KMReEncodeTextHandleToNative_priv, text, source);
}
OSErr KMReEncodeTextHandleFromNative(Handle text, TextEncoding destination) {
  return enter(KMReEncodeTextHandleFromNative_priv, text, destination);
}
OSErr KMReEncodeTextHandleToNativeUsingMR(Handle text, TextEncoding source) {
  return enter(KMReEncodeTextHandleToNativeUsingMR_priv, text, source);
}
OSErr KMConvertLineFeeds(Handle text) { return enter(KMConvertLineFeeds_priv, text); }
OSErr KMTextToNativeText(Handle text, TextEncoding source, std::uint32_t flags) {
  return enter(KMTextToNativeText_priv, text, source, flags);
}
OSErr KMParseTextHREF(const char* text, std::int32_t length, KMAtomContainer parameters,
                      KMAtomContainer* result) {
  return enter(KMParseTextHREF_priv, text, length, parameters, result);
}
