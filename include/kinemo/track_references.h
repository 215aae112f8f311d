// References between the tracks of a movie, such as from a track to the one that holds its chapters.
//
// A track keeps a list for each type of reference, counted from 1. A reference can be empty, and it becomes
// so when its track is disposed of. paramErr for a type or an index of 0.
#pragma once

#include "kinemo/types.h"

extern "C" {

// Appends a reference; `index`, which may be NULL, receives its place.
OSErr AddTrackReference(Track track, Track referred, OSType type, std::int32_t* index);
// Replaces a reference. A place past the end makes the list as long as that, with empty references between.
OSErr SetTrackReference(Track track, Track referred, OSType type, std::int32_t index);
// Later references move up. paramErr when there is none at this place.
OSErr DeleteTrackReference(Track track, OSType type, std::int32_t index);

// NULL for an empty reference and outside the list.
Track GetTrackReference(Track track, OSType type, std::int32_t index);
std::int32_t GetTrackReferenceCount(Track track, OSType type);
// The type after this one, in the order in which they came; 0 asks for the first and answers that none is
// left.
OSType GetNextTrackReferenceType(Track track, OSType type);

// Who refers to this track: the index-th reference in the movie, of one type or with 0 of any.
// noTrackReference when there are fewer. The addresses may be NULL.
OSErr GetTrackIndReferenced(Track track, OSType type, std::int32_t index, Track* referring,
                            OSType* referenceType, std::int32_t* referenceIndex);

}  // extern "C"
