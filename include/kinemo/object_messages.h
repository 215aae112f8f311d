// For those who answer messages for a movie or a track: requests about metadata and about exporters.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/metadata.h"
#include "kinemo/objects.h"

// What KMBuildListOfExportComponents leaves out and adds.
enum ExportListFlags : std::uint32_t { listsComponents = 0x1, listsOnlyImageExporters = 0x2 };

extern "C" {

// These three read the parameters of a message and add those of the answer, but do not reply. The properties
// are of class 'meta'; kinemo/metadata.h says what they mean.
//
//   a common key such as 'name', or a type of user data such as "\251nam"
//   'udat' 'mdta' 'tnrs'  any key of that storage format, in the parameter 'key ' ('mrdt'), and its format
//                         in 'keyf'
//   'meta' 'metx'         a dictionary with all of them: their values, or with 'metx' lists of what is known
//                         of each
//
// Parameters that a request may have: 'sfmt' for the storage format, 'loc ' for a locale such as "de_CH", and
// 'indx' for one of several items with that key, where those in the user's languages come first. A value in
// 'data' may have any type; 'dtyp' says what its bytes are, 'vcod' how a text is to be encoded.
//
// Setting adds an item when there is none. noSuchProperty and unknownCommand: not about metadata.
OSErr KMGetMetaDataPropertyWithMessage(OSType propertyClass, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData);
OSErr KMSetMetaDataPropertyWithMessage(OSType propertyClass, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData);
// 'amta' adds an item, 'rmta' removes one.
OSErr KMDoMetaDataCommandWithMessage(OSType command, ComponentMessage message, KMMetaDataContext metaData);

// The components that can export the track of the movie, or the movie, or with NULL anything. 0 stands for
// any subtype. The answer, which belongs to the caller, has a dictionary under the name of each:
// "ExporterKind" ("Movie" or "Image"), "Type", and where there are such "DefaultFileNameExtension" and
// "Component", a number.
OSErr KMBuildListOfExportComponents(Movie movie, Track track, OSType subtype, std::uint32_t flags,
                                    MRDictionaryRef* list);

}  // extern "C"
