// Properties of movies: settings and answers that are named by a class and an identifier.
//
// The Info call says of each what type its value has, how large it is, and what can be done with it (see
// kinemo/properties.h). (w) can be written, (n) tells listeners of its changes.
//
//   'moov'  'name' MRStringRef, the title       'mcid' the movie's UUID
//           'stat' KMMovieStatus                'actv' wide, how many bytes of data it has
//           'mvsa' bool: its tracks are known (n)    'mofy' bool: it is in fragments
//           'ply?' how far it can be played, a MovieLoadState (n)
//           '%ply' '%pth' per cent of the way until it plays, and plays to its end; 'plcc' whether that may
//           still change                        'vsuf' bool: its video is shown as it is stored
//           'mvex' the atom that announces fragments    'flsc' (w, n) 'tomn' (w) 'nope' (w, n) for importers
//   'chap'  'clst' the chapters: an MRArrayRef of dictionaries with "Name" (MRStringRef), "Language",
//           "StartTime" and "EndTime" (MRNumberRef, in the movie's time scale)
//           'cnlt' their names                  'ctid' the ID of the track that holds them (w)
//   'audi'  float: 'gain' 'bala' 'schk' 'pitc' (w, n); bool: 'mute' 'aucp' (w, n) 'nort' (w) 'inse'
//           'qual' quality (w)                  'mssz' sample size (n)
//           'dasd' (n) 'dcly' (w, n) format and layout of the device, 'sasd' 'clay' those of the movie (n)
//           'ac3p' (w, n) 'ac3m' 'ac3l' 'ac3d' (w) 'ac3e'  AC-3 sound for a device that decodes it
//   'visu'  'apmd' aperture mode (w, n)         'hamd' bool: tracks have apertures
//           and those in kinemo/movie_visuals.h
//   'ctxt'  'cops' KMSecurityPolicy (w)         'perf'  'ovct' 'stal' overloads and stalls so far (w, n)
//   'netw'  'ntdg' 'srto' (w)   'cach'  'pers' (w): how data is fetched from the network
//   'wire'  '!url' '!usr' '!wir' bool: the movie's own actions may not do this (w)
//
// invalidMovie for what is no movie, noSuchProperty for a property that movies do not have.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// Any address may be NULL.
OSErr KMGetMoviePropertyInfo(Movie movie, OSType propertyClass, OSType property, OSType* type,
                             std::uint32_t* size, std::uint32_t* flags);

// bufferTooSmall when the buffer is too small, propertyNotAvailable when the value cannot be read now.
// `sizeUsed` may be NULL; some properties of a fixed size leave it alone.
OSErr KMGetMovieProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size, void* value,
                         std::uint32_t* sizeUsed);

// bufferTooSmall for any other size than the value's, propertyIsReadOnly when it cannot be set now. The
// listeners hear of it once; of most properties also when the value stays the same, but not of 'nope', the
// aperture mode and the levels of class 'audi'.
OSErr KMSetMovieProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                         const void* value);

// The listener gets the movie, the class, the identifier and the reference constant; it reads the new value
// itself. It is called on the movie's thread, for what other threads report when the movie is next served.
// propertyDoesNotNotify for a property that tells nobody of its changes.
OSErr KMAddMoviePropertyListener(Movie movie, OSType propertyClass, OSType property,
                                 KMMoviePropertyListenerUPP listener, Word refCon);
// All arguments must be those with which it was added; noSuchProperty when there is no such listener.
OSErr KMRemoveMoviePropertyListener(Movie movie, OSType propertyClass, OSType property,
                                    KMMoviePropertyListenerUPP listener, Word refCon);

// --- What else a movie keeps for its clients

// What a movie or a track says about the profiles that it conforms to. A dictionary goes to the file with it,
// with keys of KMCreateNumericKeyForOSTypePair (kinemo/user_data.h) and numbers of 32 bits; other objects are
// only kept. Whoever copies it releases it; NULL when there is none. Setting retains it.
OSErr KMCopyMovieProfileInformation(Movie movie, MRTypeRef* information);
OSErr KMSetMovieProfileInformation(Movie movie, MRTypeRef information);
OSErr KMCopyTrackProfileInformation(Track track, MRTypeRef* information);
OSErr KMSetTrackProfileInformation(Track track, MRTypeRef information);
// Not supported: paramErr.
OSErr KMUpdateMovieProfileInformation(Movie movie, ...);
OSErr KMUpdateTrackProfileInformation(Track track, ...);

// An atom container that belongs to the movie. Both copy: the caller disposes of what it gets and keeps what
// it sets. NULL for none.
OSErr GetMoviePropertyAtom(Movie movie, KMAtomContainer* properties);
OSErr SetMoviePropertyAtom(Movie movie, KMAtomContainer properties);

// Small values that controllers and scripts keep with a movie, by selector. `owner` is a movie; for 'altg' it
// is a track, for 'omgr' a MoviePrivateRequest. The answer has the size of its value. paramErr for an unknown
// selector, and for an owner that is NULL or gone; that it is of the right kind is not checked.
struct MoviePrivateRequest {
  OSType selector;
  Movie movie;
};
OSErr KMGetMoviePrivateInfo(OSType selector, Word owner, void* answer);
OSErr KMSetMoviePrivateInfo(OSType selector, Word owner, std::uint32_t value);

}  // extern "C"
