// What the atom 'moov' holds: how its parts are read and written. Each procedure reads or writes the one atom
// that its file describes; movie_atom.cpp has the list of them.
//
// The readers are the procedures of AtomListEntry. Those of a track or media get it in the Word, those of a
// movie get the MovieReading.
#pragma once

#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "kinemo/types.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/atoms/writing.h"

// What is known while a movie is read.
struct MovieReading {
  Movie movie;
  std::uint64_t end;         // of the movie atom, in what is stored
  std::int16_t nextTrackID;  // only these bits of the stored number count
  bool hasHeader;
  bool hasAlias;         // the movie lies elsewhere
  bool openedReference;  // one of the alternatives was opened
  bool hasCompressed;
  OSType compressor;
  bool correctedDurations;
  bool playsWholeMedia;  // a track without edits: the movie then lasts as long as the tracks read so far
  OSErr damage;          // why the first of the tracks is missing that could not be read
  std::int32_t lastMissingID;  // the largest number of such a track
};

// --- Movie
[[nodiscard]] OSErr GetMovieHeaderAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr PutMovieHeaderAtom_priv(PublicMovieWriteState* state, Movie movie);
[[nodiscard]] OSErr GetMovieFormatVersionAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetMovieColorTableAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetMovieBufferHintsAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr PutMovieBufferHintsAtom(PublicMovieWriteState* state, Movie movie);
[[nodiscard]] OSErr GetMoviePropertiesAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetMovieExtendsAtom(PublicMovieReadState* state, Word reading);

// --- Movies that are stored in other forms
[[nodiscard]] OSErr GetCompressedMovieAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetMovieDataRefAlias(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetPublicRefMovieRecordAtom(PublicMovieReadState* state, Word reading);

// --- Track
[[nodiscard]] OSErr GetTrackAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr PutTrackAtom_priv(PublicMovieWriteState* state, Track track);
[[nodiscard]] OSErr GetTrackHeaderAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr PutTrackHeaderAtom_priv(PublicMovieWriteState* state, Track track);
[[nodiscard]] OSErr GetEditsAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr PutEditsAtom_priv(PublicMovieWriteState* state, Track track);
[[nodiscard]] OSErr GetTrackReferenceAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr GetTrackLoadSettingsAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr PutTrackLoadSettingsAtom(PublicMovieWriteState* state, Track track);
[[nodiscard]] OSErr GetTrackSoundLocalizationSettingsAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr GetTrackApertureModeDimensionsAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr PutTrackApertureModeDimensionsAtom(PublicMovieWriteState* state, Track track);

// --- Media
[[nodiscard]] OSErr GetMediaAtom(PublicMovieReadState* state, Word track);
// With a data reference, it is the one that the state has for the movie that is written.
[[nodiscard]] OSErr PutMediaAtom_priv(PublicMovieWriteState* state, Media media, Handle dataRef);
// Gives the media that share the samples of a later track their source.
void cloneFromLaterTracks(Movie movie);

// --- What movies and tracks both have, and media too
[[nodiscard]] OSErr GetMovieProfileAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetTrackProfileAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr PutMovieProfileAtom(PublicMovieWriteState* state, Movie movie);
[[nodiscard]] OSErr PutTrackProfileAtom(PublicMovieWriteState* state, Track track);

[[nodiscard]] OSErr GetMovieClipAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetTrackClipAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr GetTrackMatteAtom(PublicMovieReadState* state, Word track);
// The region as 'clip' and the matte as 'matt'; NULL writes nothing.
[[nodiscard]] OSErr PutClipAtom_priv(PublicMovieWriteState* state, RgnHandle region, PixMapHandle matte);

[[nodiscard]] OSErr GetMovieUserDataAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetTrackUserDataAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr GetMediaUserDataAtom(PublicMovieReadState* state, Word media);

[[nodiscard]] OSErr GetMovieMetaDataAtom(PublicMovieReadState* state, Word reading);
[[nodiscard]] OSErr GetTrackMetaDataAtom(PublicMovieReadState* state, Word track);
[[nodiscard]] OSErr GetMediaMetaDataAtom(PublicMovieReadState* state, Word media);
[[nodiscard]] OSErr PutMetaDataAtom(PublicMovieWriteState* state, KMMetaDataContext metaData);

// Atoms that no part of a movie or track reads, one behind the other; NULL where there are none.
[[nodiscard]] OSErr readOtherAtom(PublicMovieReadState* state, Handle* others);
[[nodiscard]] OSErr putOtherAtoms(PublicMovieWriteState* state, Handle others);

// Reads the atom's data in place of what the field had. An empty atom changes nothing.
[[nodiscard]] OSErr readHandle(PublicMovieReadState* state, Handle* field);
