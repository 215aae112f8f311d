// Component messages that are about metadata and exporters.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/objects.h"

// They read the message's parameters and set those of the reply, but do not reply. -2195 for an identifier,
// -2194 for a command that metadata does not have.
OSErr KMGetMetaDataPropertyWithMessage(OSType propertyClass, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData);
OSErr KMSetMetaDataPropertyWithMessage(OSType propertyClass, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData);
OSErr KMDoMetaDataCommandWithMessage(OSType command, ComponentMessage message, KMMetaDataContext metaData);

// The components that can export the track of the movie; the caller owns the dictionary. 0 stands for any
// subtype.
OSErr KMBuildListOfExportComponents(Movie movie, Track track, OSType subtype, bool complete,
                                    MRDictionaryRef* list);
