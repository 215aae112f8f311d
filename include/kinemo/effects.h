// Visual effects: transitions and filters. They are decompressors (kinemo/calls/image_codec.h) with the flag
// below, whose pictures are made of others: those of the data sources of an image sequence
// (kinemo/sequence_sources.h), in the order of their numbers, from 1. Their type is 'srcs'.
//
// Such a sequence begins with a description from MakeImageDescriptionForEffect, whose width and height the
// caller sets: those of the picture that is made. A cross-fade comes into a movie as such pictures, added
// as samples of a track (kinemo/media_samples.h).
// What such a sequence gets as a frame is an atom container with the parameters, all at its root:
//   'what' 1            the effect's type
//   'valu' N            the value of parameter N, or the usual one when it is missing: a Fixed, also for the
//                       number of a choice, so that the second one is 0x00010000; a colour is three 16-bit numbers
//   'strt' 1, 'endp' 1  how far a transition is when the frame begins and ends, from 0 to 1, as Fixed
// ImageCodecGetParameterList answers what they are: 'what' 1, 'srcs' 1 the number of sources, and for each
// parameter a 'parm' N with the children 'name' 1, 'kind' 1 ('fixd', 'colr', 'enum'), 'mini' 1, 'maxi' 1 and
// 'dflt' 1, and 'list' N for the text of each choice. Texts begin with a length byte.
//
// Who wants to offer an effect in the dialog (kinemo/parameter_dialog.h) answers that call too, opens the
// component 'imdc' 'geff' for each instance, and hands on to it, as kinemo/calls/media_handler.h says, the
// four calls for the panel (ImageCodecCreateStandardParameterDialog and those behind it) and
// ImageCodecValidateParameters.
//
// An effect is in the lists below only if it describes itself, in a public resource 'atms' 1 or with the same
// bytes as the answer to ImageCodecGetParameterListHandle: the number of atoms, and for each its type,
// identifier, number of children and number of values, then these: all big-endian and four bytes long. A value is
// its type ('long', 'fixd', 'osty', 'str ') and then always a text with a length byte, also for a number: 12 is
// "long\00212". 'srcs' has the number of sources ('long'), 'clsa' and 'clsi' the classes ('osty'), 'clsn' the name
// of the class ('str '), 'vers' the version ('long').
#pragma once

#include "kinemo/atoms.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"

inline constexpr std::uint32_t effectComponentFlag = 0x00040000;
// For the lists: an entry at the top that stands for no effect, and has type 0.
inline constexpr std::uint32_t effectListHasNoEffect = 0x1;

extern "C" {

// The installed effects in the order of their names; the caller disposes of the list. The k-th atoms of types
// 'name' (without a length byte), 'type', 'manu' and 'vers' describe the k-th effect. Only those are listed
// that take at least and at most so many sources, -1: any, and that are of these classes, 0: any. The filter,
// which may be NULL, gets the component, twice its number of sources, both classes and the constant, and
// answers whether the effect belongs there.
OSErr KMGetEffectsListExtended(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                               std::uint32_t options, OSType majorClass, OSType minorClass,
                               KMEffectListFilterUPP filter, Word refCon);
OSErr KMGetEffectsList(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                       std::uint32_t options);

// How many frames the effect makes in a second with these parameters; 0 when it does not say.
OSErr KMGetEffectSpeed(KMAtomContainer parameters, Fixed* speed);

}  // extern "C"
