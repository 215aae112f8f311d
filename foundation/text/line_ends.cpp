/*
 * Rewrites the line ends of a text inside its own handle, in one pass that never writes ahead of
 * where it reads, and then cuts the handle to the new length. The exported calls choose which byte
 * is wanted, and two of them change the encoding afterwards.
 */
#include "foundation/text.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/text.h"

namespace {

constexpr char lineFeed = 10, carriageReturn = 13;

// Lines end in `wanted` afterwards. `other` does so too, and the two together are one end.
OSErr convert(Handle text, char wanted, char other) {
  if (!text) return paramErr;
  if (!*text) return QRMemSetHandleSize(text, 0);
  char* out = *text;
  char previous = 0;
  bool wasWritten = false;
  for (const char* in = *text, *end = in + QRMemGetHandleSize(text); in != end; ++in) {
    const char byte = *in;
    // `wasWritten` keeps pairs apart. With CR wanted, CR LF CR LF becomes two CRs: the second CR
    // also follows an LF, but that LF was dropped as the end of the first pair, so a new line end
    // starts.
    const bool isSecondHalf =
        (byte == other && previous == wanted) || (byte == wanted && previous == other && wasWritten);
    if (!isSecondHalf) *out++ = byte == other ? wanted : byte;
    wasWritten = !isSecondHalf;
    previous = byte;
  }
  return QRMemSetHandleSize(text, out - *text);
}

}  // namespace

OSErr ConvertLFandCRtoHalden(Handle text) { return convert(text, carriageReturn, lineFeed); }
OSErr ConvertLineFeeds(Handle text) { return ConvertLFandCRtoHalden(text); }
OSErr ConvertLFandCRtoUnix(Handle text) { return convert(text, lineFeed, carriageReturn); }

OSErr ConvertLFandCRtoWin(Handle text) {
  const OSErr error = ConvertLFandCRtoHalden(text);
  return error != noErr ? error : ReEncodeTextHandle(text, unknownEncoding, encodingWindowsLatin1);
}

OSErr KMConvertLineFeeds_priv(Handle text) { return ConvertLineFeeds(text); }

OSErr KMTextToNativeText_priv(Handle text, TextEncoding source, std::uint32_t) {
  const OSErr error = ConvertLineFeeds(text);
  if (error == noErr && source != unknownEncoding)
    dropError("a text that cannot be converted keeps its bytes", ReEncodeTextHandleToNative(text, source));
  return error;
}
