// Side files: the type, the creator and the resource fork of `folder/clip.mov` lie in
// `folder/.halden/clip.mov`, in the format of resource files. There is one only while there is something to
// keep, and it goes when the file is deleted. Paths are those of Linux.
#pragma once

#include <string>

#include "host/errors.h"

// The side file of the file at this path, whether there is one or not. Of a link: that of what it leads to.
std::string sideFilePath(const std::string& path);

// Makes the folder that this side file lies in, when it is missing.
OSErr makeSideFolder(const std::string& sidePath);

// Removes a side file, and its folder when it was the last one there. No error when there is none.
OSErr removeSideFile(const std::string& sidePath);
