// What the update server says about packages, as a container of atoms.
//
// Each 'pckg' atom is a package: 'pnam' its name, 'punm' the name for people, 'tos ' the system, 'csum' the
// checksum, 'url ' where it lies, 'vpws' a mark that the system's own updater installs it, 'pact' what must
// happen afterwards, 'size' and 'isiz' how large it is before and after; and 'file' atoms with 'fnam',
// 'unam', 'vers', 'fmdt' (the date) and 'loca' (the folder). All are texts. A package on this machine has
// only 'spec', an FSSpec.
#pragma once

#include <optional>
#include <string_view>

#include "foundation/atoms.h"
#include "host/files.h"

// Whether the server has sent a page for people in place of a list, because of its maintenance for example.
bool isPageForPeople(std::string_view list);

// Reads the server's text. A package, or a file of one, that lacks something needed is left out.
[[nodiscard]] OSErr getPackageTagsAsAtomContainer(std::string_view list, KMAtomContainer* packages);
// From a handle of FSSpecs.
[[nodiscard]] OSErr getPackageFSSpecAsAtomContainer(Handle specs, KMAtomContainer* packages);

// The next element from the offset on, with its tags or without. The offset moves behind it.
std::optional<std::string_view> extractTagText(std::string_view text, std::size_t* offset,
                                               std::string_view startTag, std::string_view endTag,
                                               bool whole);
// The value of an attribute in a tag; names in it that only end like this one do not count.
std::optional<std::string_view> findTagParameter(std::string_view tag, std::string_view name);

// 0: none of that name, whatever its case and marks.
KMAtom findPackageAtomByName(ConstStr255Param name, KMAtomContainer packages, KMAtom parent);

// An atom's data as text; false when it is missing or longer.
bool getAtomText(KMAtomContainer container, KMAtom parent, KMAtomType type, std::size_t longest,
                 std::string* text);

// Whether the package is for this system and a file of it is older here than there. Files that are missing
// here count only when that is asked for.
inline constexpr std::uint32_t missingFilesCount = 1;
bool doesThisPackageNeedToBeInstalled(KMAtomContainer packages, KMAtom package, std::uint32_t flags);
// Takes the others out.
[[nodiscard]] OSErr removePackagesNotNeeded(KMAtomContainer packages, std::uint32_t flags);

// The room on the volume of a folder, at most 0xFFFFFFFF.
[[nodiscard]] OSErr getVolumeFreeSpace(OSType folder, bool create, std::int16_t* volume,
                                       std::uint32_t* freeBytes);

// The version of a file by its resource 'vers', or of a bundle. Failures are written into the log.
[[nodiscard]] OSErr getFileVersion(const FSSpec& file, std::uint32_t* version);
// Whether a newer version of this file is installed. False when there is none that tells its version.
bool isOlderThanInstalled(OSType folder, const std::string& name, std::uint32_t version);
