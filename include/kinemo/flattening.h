// Movies in one piece: a copy with all its media data in one file.
#pragma once

#include "host/files.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

enum FlattenFlags : std::uint32_t {
  flattenAddMovieToDataFork = 0x1,  // else the file has only the media data
  flattenActiveTracksOnly = 0x4,
  flattenDontInterleaveFlatten = 0x8,  // one track after the other, instead of what plays together
  flattenFSSpecPtrIsDataRefRecordPtr = 0x10,
  flattenCompressMovieResource = 0x20,
  flattenForceMovieResourceBeforeMovieData = 0x40,  // so that the file can be played while it arrives
  flattenDontLoadTracks = 0x80,
};

// A target that is no file, with flattenFSSpecPtrIsDataRefRecordPtr.
struct DataReferenceRecord {
  OSType type;
  Handle dataRef;
};

// --- A procedure of the client says how a movie is flattened. It is asked for these properties of class
// 'flat'; an error stands for the usual value. Durations are TimeRecords, switches have one byte.
//
//   mfrg  write fragments: no            mfid  how much comes before the first one: 15 s
//   mffd  how long each of them is: 10 s xtrd  how much of a single track lies together: all
//   inlt  lay together what plays together: yes
//   indr  how much of a track then lies together: 0.5 s
//   mprt  tracks that need their data earlier have it earlier: yes
//   prld  tracks that are to be in memory come first: no
//   frea  free atoms are allowed: yes    mftp  the type of the file: none
//   fcrt  its creator: 'KNPL'            tfss  FlattenTrackSettings, for each track when there are fragments
//   ftyp  a new handle with the first atom of the file, which the library disposes of
//   uuid  the same with atoms to follow it. For these two every error but flattenNotGiven ends the call.
//   cfml  FlattenMovieAtom: the length that the movie atom will have after the next question
//   cfma  a handle with the movie atom, which may be changed or replaced

inline constexpr OSErr flattenNotGiven = -2195;

struct FlattenTrackSettings {
  Track track;
  // 0x4, 0x8: the movie atom has no duration, no size of samples for the track
  // 0x10: offsets count from the beginning of the file
  // 0x40, 0x80: fragments have no duration, no size for all their samples
  // 0x200: flags for the first sample of a run instead of each one
  // 0x2000, 0x4000: always a duration, a size for each sample
  std::uint32_t flags;
};
struct FlattenMovieAtom {
  Handle atom;
  std::uint32_t length;
};

extern "C" {

// The new film says in the times of its samples what it plays when, and only the rest in its edits, which other
// programs know in part: pictures and texts last as long as they are seen, also at another speed, and in gaps there
// are black pictures, silence and texts without letters. Clips that follow each other in the same place are one track,
// whatever their rates, time scales and languages are.
//
// Clips of another size, place or loudness, or with another kind of codec, have tracks of their own, as has plain sound of
// another rate. Other programs show one track of pictures and play one of sound, and miss the rest: of a title in front of
// a telephone's clips they may show the title alone, and of clips with a song under them play only the song. Such a film
// is for everybody when it is exported with all of it in one track, as by the exporter for MP4 in examples/exporter.
//
// What others still play otherwise:
//   sound at another speed keeps its own, and what is too long or too short for that is cut or silent
//   compressed sound is cut between whole packets, and so begins up to half of one, some 10 ms, beside its picture
//   a gap in sound that is neither plain, AAC nor MP3 is left out or filled with the film's beginning
//   in a gap in pictures that are neither H.264, H.265 nor of a codec that can compress the last picture stays, also here;
//   so it does in H.264 of single fields
//   behind a cut between key frames some programs show a few pictures late
//   behind such a cut in H.264 of single fields or more than 8 bits pictures may be wrong for a while
//   in fragments the last picture stays in a gap, and titles may stay until the next one
//
// A film that is replaced takes its samples with it. Films on the disk that play some of them find others
// then, or none: flatten those first, so that they have their own. Movies that are open keep them, and get a
// copy when they are saved; the movie that is flattened over its own film may be saved there again.
// permErr when somebody else has changed or replaced that film since the movie was opened or saved there: his stays.

// Answer a new movie that plays from the file, or NULL; the movies error tells why. The creation flags are
// those of CreateMovieFile: a file that is there is gone on with, or replaced. Who wants to see and hear the
// new movie adds newMovieActive. The top byte of the flags multiplies how long one track is copied before the
// next, which is half a second. After a failure the file has no data.
Movie FlattenMovieData(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator,
                       std::int16_t script, std::uint32_t creationFlags);
Movie FlattenMovieDataToDataRef(Movie movie, std::uint32_t flags, Handle dataRef, OSType dataRefType,
                                OSType creator, std::int16_t script, std::uint32_t creationFlags);
// Stores the movie as a resource of the file as well; see AddMovieResource for the ID and the name.
void FlattenMovie(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator, std::int16_t script,
                  std::uint32_t creationFlags, std::int16_t* id, ConstStr255Param name);

// Writes the movie with its data into a new file. With fragments, the movie atom describes only the
// beginning, and others can play the file while it is being written. A movie that is short has none, nor one of several
// encoders, or that goes on with display offsets, at another speed, or between key frames. A file that is there is
// replaced when the new one is whole; without one, what was written before an error stays.
OSErr FlattenMovieDataWithProc(Movie movie, Handle dataRef, OSType dataRefType,
                               KMFlattenCallBackUPP procedure, Word refCon);

}  // extern "C"
