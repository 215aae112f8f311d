// Side files: the type, the creator and the resource fork of `folder/clip.mov` lie in
// `folder/.halden/clip.mov`, in the format of resource files. There is one only while there is something to
// keep, it has the permissions of the file, and it goes when the file is deleted. Paths are those of Linux.
#pragma once

#include <cstdint>
#include <string>

#include "host/errors.h"

inline constexpr const char* sideFolderName = ".halden";

// The side file of the file at this path, whether there is one or not. Of a link: that of what it leads to.
std::string sideFilePath(const std::string& path);
// That of the item itself, also where it is a link.
std::string sideFileBeside(const std::string& path);

// The file that a side file belongs to; empty for a path that is no side file's.
std::string fileOfSideFile(const std::string& sidePath);

// Where the resources of the file at this path lie: in its side file, or in the file itself when that is a
// resource file. No link.
std::string resourceFilePath(const std::string& path);

// Whether an operation on a side file was refused because the folder is somebody else's, or what he has put into it, and
// there is no such file; or because something else lies in the place of the folder, such as a link from an archive.
bool isShutOut(OSErr error, const std::string& sidePath);

// Removes a side file. No error when there is none.
OSErr removeSideFile(const std::string& sidePath);
// The same for who has the SideFolderLock.
[[nodiscard]] OSErr removeLockedSideFile(const std::string& sidePath);

// What is kept of the file at a path; all 0 when nothing is.
struct KeptInfo {
  OSType type, creator;
  std::int64_t resourceSize;  // bytes of the resource fork, 0 without one
};
KeptInfo readKeptInfo(const std::string& path);

// Sets type and creator and leaves the resource fork as it is.
[[nodiscard]] OSErr keepTypes(const std::string& path, OSType type, OSType creator);
