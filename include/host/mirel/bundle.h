// Bundles: a folder with a text file "Info" and the code and resources that belong together.
#pragma once

#include "host/mirel/dictionary.h"
#include "host/mirel/url.h"

// "Info" has lines of the form "key = value"; other lines say nothing. The keys that the host itself reads
// are:
//   identifier   the bundle's name for others, "velmar.Kinemo"
//   executable   the file with its code, and the first part of its resource file's name
//   version      "7.5.1", "7.5b3"
//   type         four characters: the kind of package
//   creator      four characters: whose it is
using MRBundleRef = const struct MRBundle*;

extern "C" {

MRTypeID MRBundleGetTypeID();

// The bundle of that identifier in /System/Library/Frameworks/, or NULL. It is found once and stays.
MRBundleRef MRBundleFind(MRStringRef identifier);

// The bundle in a folder, or NULL when there is no such folder.
MRBundleRef MRBundleCreate(MRAllocatorRef allocator, MRURLRef folder);

// The running program's own bundle: the folder that it lies in.
MRBundleRef MRBundleGetMainBundle();

// The lines of "Info" as strings under their keys; empty when there is no such file.
MRDictionaryRef MRBundleGetInfoDictionary(MRBundleRef bundle);

// Type and creator as four-character codes. Without a line for them a program has 'APPL', any other bundle
// 'BNDL', and the creator is '????'. Either address may be NULL.
void MRBundleGetPackageInfo(MRBundleRef bundle, OSType* type, OSType* creator);

// The version in the form of a 'vers' resource's first four bytes: "7.5.1" is 0x07518000, "7.5b3" is
// 0x07506003. 0 when there is none.
std::uint32_t MRBundleGetVersionNumber(MRBundleRef bundle);

// The file with the bundle's code, or NULL when there is none.
MRURLRef MRBundleCopyExecutableURL(MRBundleRef bundle);

// The resource `name`.`extension` beside "Info", or NULL when there is none. The extension may be NULL.
MRURLRef MRBundleCopyResourceURL(MRBundleRef bundle, MRStringRef name, MRStringRef extension);

// A function of the bundle's code by its name, or NULL. The code is loaded when it is first asked for and
// stays. Expect NULL: few bundles have code here. A NULL bundle has none either.
void* MRBundleGetFunction(MRBundleRef bundle, MRStringRef name);

// Opens the bundle's resource files, `executable`.rsrc and then Localized.rsrc, so that the localized one is
// current and searched first. The answer is for closing them; it is -1, and the resource error resFNotFound,
// when there is neither.
std::int16_t MRBundleOpenResourceFiles(MRBundleRef bundle);
void MRBundleCloseResourceFiles(MRBundleRef bundle, std::int16_t reference);
}
