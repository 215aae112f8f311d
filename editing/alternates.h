// Alternate tracks: versions of the same content, of which one is enabled. Tracks of one group have its
// number; 0 is no group. The calls that clients have too are described in kinemo/alternates.h.
#pragma once

#include <set>
#include <vector>

#include "kinemo/types.h"

// Those without the tracks whose data was not found.
std::set<std::int16_t> alternateGroupsOf(Movie movie);
std::vector<Track> tracksOfGroup(Movie movie, std::int16_t group);
bool hasAlternates(Track track);
// What the library has switched for this user, screen or machine is not saved: others may have the film next.
bool isEnabledWhenSaved(Track track);
// From now on it is, for the track's group, since the client wants it so. Answers whether that changes the film.
bool saveWhatPlays(Track track);
// Puts a copy into a group like that of the original.
void joinGroupLike(Track original, Track copy, std::int16_t group);
// A number for a new group.
std::int16_t MakeUniqueAlternateID_priv(Movie movie);
// Counts the movie's groups anew.
void PrivateUpdateMovieAlternates_priv(Movie movie);

Track GetTrackAlternate_priv(Track track);
void SetTrackAlternate_priv(Track track, Track alternate);
void SelectMovieAlternates_priv(Movie movie);
void SetAutoTrackAlternatesEnabled_priv(Movie movie, bool enable);
void SetMovieLanguage_priv(Movie movie, std::int32_t language);
