// The user's preferences: one atom container in a file, with a top-level atom of ID 1 for each preference.
#pragma once

#include "kinemo/types.h"

extern "C" {

// A new container with a copy of the preference atom, or an empty one when there is none. 'lang' and 'lngl'
// are made from the user's preferred languages. The caller disposes of it.
OSErr GetKinemoPreference(KMAtomType type, KMAtomContainer* preference);
// Stores a copy of the container's atom of that type, or removes the preference for NULL.
OSErr SetKinemoPreference(KMAtomType type, KMAtomContainer preference);

// All preferences at once. The container is the library's own, and nobody else has it until it is released:
// release it on every path, as often as it was got. With `save` the file is written first.
OSErr GetKinemoPreferences(KMAtomContainer* preferences);
OSErr ReleaseKinemoPreferences(KMAtomContainer preferences, bool save);
OSErr GetKinemoPreferencesForReading(KMAtomContainer* preferences);
OSErr ReleaseKinemoPreferencesForReading(KMAtomContainer preferences);
OSErr GetKinemoPreferencesForWriting(KMAtomContainer* preferences);
OSErr ReleaseKinemoPreferencesForWriting(KMAtomContainer preferences, bool save);

}  // extern "C"
