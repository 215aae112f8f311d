// Giving a file another name and place, and what became of open ones.
#pragma once

#include "host/files.h"

// Any folder of the file's volume will do. The file is on the disk before it gets the name, with its type and
// its resources. dupFNErr when the name is taken; paramErr for a folder. `moved` may be NULL.
OSErr FSMoveObjectUnicode(const FSRef* file, const FSRef* folder, std::size_t length, const UniChar* name,
                          FSRef* moved);

// Finds what a new file takes the place of when it is saved under the name of an item: behind a link another film or
// picture, as people keep them on other disks. An archive can bring links to any file of whoever unpacks it, so that all
// else stays, and the link itself is replaced. paramErr when that leads to a folder, a pipe or a device. Only files that
// FSReplaceData makes for their owner are replaced behind any link: they are the program's own.
OSErr FSFindReplaced(FSRef* item, bool* isBehindLink);
// Deletes the item only if it is a link.
OSErr FSDeleteLink(const FSRef* item);

// Lets a new file take the place of an old one, as FSExchangeObjects does. Where the volume can exchange no files the
// old one goes at once; under its name there is always one of the two.
OSErr FSReplaceObject(const FSRef* made, const FSRef* old);

// Turns a name into one for a file that is written beside it and is to take its place: ".clip 32 digits.mov"
// for "clip.mov". Such a file belongs to the program that makes it, until it is renamed, exchanged or
// deleted. What programs left there that were killed goes when the next one is made in the same folder.
void FSMakeTemporaryName(HFSUniStr255* name);

// Whether the file of an open data fork was deleted, or replaced by another one. A disk that was taken out
// has its files still.
bool WasOpenFileDeleted(std::int16_t reference);
