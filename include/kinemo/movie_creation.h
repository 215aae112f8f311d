// Opening movies with more wishes than the calls in kinemo/opening.h can take.
#pragma once

#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "kinemo/callbacks.h"
#include "kinemo/opening.h"

// One wish: a property, and the address of its value, whose size must be exactly that of its type. The call
// stores in `status` what became of it: 0, or
//   propertyNotLookedAt  it was not looked at
//   badPropertySize      another size
//   noSuchProperty       there is no such property
//   paramErr             there was one of its kind before
//
// Where the movie is, class 'dloc'. One at most; without any, an empty movie is made.
//   'dref'                       NewMovieDataRef
//   'mrpp' 'mrhp' 'mrnp' 'mrwp'  MRStringRef, a full path: POSIX, with colons, of this system, with
//                                back-slashes
//   'mrur'                       MRURLRef
//   'kmdh'                       ComponentInstance, an open storage
//   'rezh'                       Handle
//   'scrp'                       the clipboard
//   'uspr'                       NewMovieUserProc
//   'rfrk' 'dfrk'                int16_t, an open movie file or data fork
// In it, class 'rloc': 'foff' int64_t, the place in 'kmdh' or 'dfrk'; 'rezi' int16_t, see NewMovieFromFile.
//
// What it plays with, class 'ctxt': 'visu' KMVisualContext or 'gwld' NewMovieWorld; without either it draws
// nowhere. 'audi' KMAudioContext, or 'audp' one in which it gets a place of its own. 'work' KMWorkContext,
// 'cops' KMSecurityPolicy.
//
// What it is like: class 'mprp': 'actv' bool, active; 'intn' bool, newMovieWithoutUser; 'mvsc'
// NewMovieListener, is called when a movie that is imported, or filled in place, has its tracks (any other
// has them when the call returns). It may dispose of it: the answer is invalidMovie then. Class 'visu': 'apmd'
// OSType, the aperture mode. Class 'audi': 'aucp' bool, the pitch can be controlled; 'nort' bool, the rate
// stays.
//
// How it is opened, class 'mins'. bool: 'rdrn' 'aurn' 'aaln' 'fbpn' 'aucl' 'uinp' 'asok' 'imok' 'blkn' are
// MovieFlags (0x2 0x4 0x8 0x10 0x20 0x40 0x100 0x400 0x1000); 'amop' 'accy' 'tomn' are for importers, as is
// 'isdr' ImportSampleDuration; 'pers' whether downloads are kept; '!wir' '!url' '!usr' limits of wired
// actions. 'srto' uint32_t, seconds to wait for a server; 'huth' 16 bytes, for the server.
//
// What the movie may reach beside its own data, class 'mins', each a bool. What is refused is not asked for, and is in no
// copy of the movie; only its own file keeps the name when it is saved there. refusedByPolicy when nothing is left.
//   'ltol'  a movie from a file uses no other file
//   'ltor'  a movie from a file or from memory uses nothing from servers
//   'rtla'  a movie from a server or from memory uses no file of this machine
//   'site'  a movie from a server uses nothing from another one, or from another port, and no server hands on to another
//   'self'  is kept, and refuses nothing
// 'zone' uint32_t, the sum of 1 nothing of this machine and 2 nothing from servers, which also hold for the movie itself,
// and 4 nothing that lies elsewhere than the movie.
// Who opens films of strangers, as a service does that converts them, sets the first four; for all movies of the program
// by handing the policy of a movie that was made so ('ctxt'/'cops' in kinemo/movie_properties.h) to KMSetProcessProperty.
// Without any, a movie may use all but what kinemo/opening.h says of those from servers.
struct KMNewMovieProperty {
  OSType propertyClass, property;
  std::uint32_t size;
  void* value;
  std::int32_t status;
};

struct NewMovieDataRef {
  OSType type;
  Handle dataRef;
};
struct NewMovieUserProc {
  GetMovieUPP getData;
  Word refCon;
  OSType dataRefType;
  Handle dataRef;
};
struct NewMovieWorld {
  CGrafPtr port;
  GDHandle device;
};
struct NewMovieListener {
  KMMoviePropertyListenerUPP procedure;
  Word refCon;
};

// The second list asks what only the opening can tell: 'rloc'/'rezi' int16_t, the movie's resource in its
// file; 'netw'/'ntdg' an object that belongs to the download, or nothing. It is answered after a failure too,
// unless the first one was refused.
extern "C" OSErr NewMovieFromProperties(std::uint32_t inputCount, KMNewMovieProperty* input,
                                        std::uint32_t outputCount, KMNewMovieProperty* output, Movie* movie);
