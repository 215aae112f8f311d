// The atoms of movies in fragments, all in big-endian:
//
//   moov ... mvex   that fragments follow, behind all else in the movie
//     mehd          how long the movie is with them
//     trex          for each track, what holds for samples that say nothing else
//
//   moof            a fragment
//     mfhd          its number, from 1
//     traf          samples of one track, or a time in which it plays nothing
//       tfhd        what they have in common
//       tfdt        when the first one is decoded, in the time of the media and with all pauses before it
//       trun        samples whose data lie together
#pragma once

#include <vector>

#include "host/memory.h"
#include "moviefile/flattening/fragment_track.h"

[[nodiscard]] OSErr addExtendsAtom(TimeValue duration, const std::vector<FragmentTrack>& tracks,
                                   Handle movieAtom);
[[nodiscard]] OSErr makeFragmentAtom(std::int32_t number, const std::vector<FragmentTrack>& tracks,
                                     OwnedHandle* atom);
