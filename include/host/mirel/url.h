// URLs: addresses as text, taken apart and put together.
#pragma once

#include "host/mirel/object.h"
#include "host/mirel/string.h"

struct FSRef;

// A URL keeps the text that it was made from and, when it was given one, the base that a relative text is
// read against. Every call below but MRURLGetString answers for the two together.
using MRURLRef = const struct MRURL*;

// How a path in the file system is written. In the style with colons the volume's name stands first:
// "Halden:Users:clip.mov".
enum MRURLPathStyle : std::int32_t {
  kMRURLPOSIXPathStyle = 0,
  kMRURLColonPathStyle = 1,
  kMRURLWindowsPathStyle = 2,
};

extern "C" {

MRTypeID MRURLGetTypeID();

// A new URL, or NULL for a text that is none: one with a blank, a control character, one of "<>\^{|} or the
// grave accent, or a "%" without two hexadecimal digits, and an empty one without a base. Characters beyond
// ASCII are let in. The base may be NULL.
MRURLRef MRURLCreateWithString(MRAllocatorRef allocator, MRStringRef text, MRURLRef base);
MRURLRef MRURLCreateWithBytes(MRAllocatorRef allocator, const void* bytes, MRIndex length,
                              TextEncoding encoding, MRURLRef base);

// The URL's own text, without the base. It belongs to the URL.
MRStringRef MRURLGetString(MRURLRef url);

// The same address as one text without a base.
MRURLRef MRURLCopyAbsoluteURL(MRURLRef url);

// The scheme and the host's name as they are written; NULL when there is none.
MRStringRef MRURLCopyScheme(MRURLRef url);
MRStringRef MRURLCopyHostName(MRURLRef url);

// The name of the item that the path leads to, decoded; empty for the root. NULL when the URL has no path of
// names ("data:..."). Here and when names are appended, those of "file" URLs are the names that the host's
// file calls use: a "/" in them stands for ":".
MRStringRef MRURLCopyLastPathComponent(MRURLRef url);

// The folder that holds the item, with its closing "/": http://h/a/b.mov gives http://h/a/. The root gives
// itself. Query and fragment belong to the item and fall away.
MRURLRef MRURLCreateCopyDeletingLastPathComponent(MRAllocatorRef allocator, MRURLRef url);

// The item of that name in the folder that the URL names, with or without a closing "/". The name is encoded
// as a whole: a "/" or "?" in it is a part of it.
MRURLRef MRURLCreateCopyAppendingPathComponent(MRAllocatorRef allocator, MRURLRef url, MRStringRef name,
                                               bool isFolder);

// The decoded path, without a closing "/". NULL for a URL without a path of names, and for one that no file
// can have.
MRStringRef MRURLCopyFileSystemPath(MRURLRef url, std::int32_t style);

// A "file" URL of a path; one that does not begin at the root is taken from the working folder. With a base,
// which need not be a "file" URL, the path is read against that, and a path with colons always begins there.
// NULL for an unknown style.
MRURLRef MRURLCreateWithFileSystemPath(MRAllocatorRef allocator, MRStringRef path, std::int32_t style,
                                       bool isFolder);
MRURLRef MRURLCreateWithFileSystemPathRelativeToBase(MRAllocatorRef allocator, MRStringRef path,
                                                     std::int32_t style, bool isFolder, MRURLRef base);

// The file or folder that a "file" URL names: false when there is no such item.
bool MRURLGetFSRef(MRURLRef url, FSRef* out);

// The "file" URL of an item. A folder's ends in "/".
MRURLRef MRURLCreateFromFSRef(MRAllocatorRef allocator, const FSRef* item);
}
