/*
 * Turns file names into four-letter extension codes and looks such codes up in a resource table of
 * file types and creators. Both ways lead through inCapitals, which pads with spaces and
 * capitalises, so "mov" and "MOV " come out equal. A name without a usable extension gives 0 and
 * noErr, while a code that is not in the table gives userDataNotFound.
 */
#include <algorithm>
#include <cstring>

#include "foundation/file_names.h"
#include "foundation/resource_file.h"
#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "kinemo/error_numbers.h"
#include "moviefile/open/can_open.h"

namespace {

// The table 'fttl', which ends with an extension of 0.
struct KnownExtension {
  Big<OSType> extension, fileType, creator;
};
constexpr std::int16_t tableID = -19071;

// Takes at most four letters, for the Pascal string has room for no more; "mp4" becomes 'MP4 '.
OSType inCapitals(std::string_view letters) {
  unsigned char text[5] = {4, ' ', ' ', ' ', ' '};
  std::copy(letters.begin(), letters.end(), text + 1);
  UpperString(text, false);
  return *reinterpret_cast<const Big<OSType>*>(text + 1);
}
OSType inCapitals(OSType code) {
  const Big<OSType> letters = code;
  return inCapitals({reinterpret_cast<const char*>(&letters), sizeof letters});
}

}  // namespace

OSErr KMGetFileNameExtension(ConstStr255Param name, OSType fileType, OSType* extension) {
  if (!name || !extension) return paramErr;
  *extension = 0;
  // A file type that says something makes the name needless, and the extension stays 0.
  if (fileType != 0 && !KMIsGenericFileType(fileType)) return noErr;
  const std::string_view text = charactersOf(name);
  constexpr std::size_t shortestName = 4;
  const std::size_t dot = text.rfind('.');
  if (text.size() < shortestName || dot == text.npos) return noErr;
  std::string_view letters = text.substr(dot + 1);
  // Cuts off what follows a last semicolon: "clip.mov;1" gives "mov". Without one, rfind returns
  // npos and the letters stay whole.
  letters = letters.substr(0, letters.rfind(';'));
  if (letters.size() <= sizeof(OSType)) *extension = inCapitals(letters);
  return noErr;
}

OSErr KMFileExtensionToFileType_priv(OSType extension, OSType* fileType, OSType* creator) {
  if (fileType) *fileType = 0;
  if (creator) *creator = 0;
  OSErr error = noErr;
  const OwnedHandle table(KMGetDorvikResource_priv('fttl', tableID, 0, &error));
  if (!table) return error == noErr ? OSErr{resNotFound} : error;
  for (const KnownExtension& known : rowsIn<const KnownExtension>(table)) {
    if (known.extension == 0) break;
    if (inCapitals(known.extension) != inCapitals(extension)) continue;
    if (fileType) *fileType = known.fileType;
    if (creator) *creator = known.creator;
    return noErr;
  }
  return userDataNotFound;
}
