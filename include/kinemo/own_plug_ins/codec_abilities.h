// What codecs say about themselves in public resources of number 1.
#pragma once

#include "host/types.h"

enum CodecResource : OSType {
  codecWays = 'ccha',  // of a decompressor, for the search for a chain of them: atoms as below
  codecFormats =
      'cpix',  // the formats of pixels that a compressor takes, the best first, or a decompressor makes
};

// The first is a list of atoms of the first kind, each a list of the second kind: one way in which the codec works.
// These consist of the others, and need the first two of them; words in them are big-endian.
enum CodecWayAtom : OSType {
  listOfWays = 'chrs',
  codecWay = 'cha ',
  wayFrom = 'srct',          // a type of image, and its depths or formats; 0: all
  wayTo = 'dstp',            // formats of pixels
  wayMatrices = 'mtrx',      // bits, one for each kind of matrix
  wayClip = 'clip',          // the most difficult shape
  wayMasks = 'mmsk',         // 2: the image may be transparent; 1: if a mask will do
  wayModes = 'xfer',         // of transfer; else only copying
  wayExtracts = 'sxtr',      // 1: parts of the image
  wayRequirements = 'requ',  // PlacementRequirement
  wayTakesAnyBit = 'bish',   // 1: parts that do not begin with a byte
  wayAccuracy = 'accu',      // the least and the most that it is for, up to 1024
  wayCosts = 'cost',         // CostModel
  wayFields = 'sinf',        // of interlaced images; 1: not when single ones are asked for, 2: only then
  wayDithering = 'dith',     // 1: not when it is asked for, 2: only then
  waySizes = 'obsz',         // what the width and the height of the pixels must be multiples of
  // These have one word, 1 for yes.
  wayIsForPreferred = 'oipr',  // only for the codec that the client prefers
  wayShowsOverlay = 'ovly',
  wayIsIndirect = 'indi',
  wayWritesColors = 'corm',  // of the destination
  wayIsFreeOnScreen = 'osxw',
};

enum PlacementRequirement : std::uint32_t {
  drawsIntoDestination = 0x1,  // and nowhere else
  isNeverLast = 0x2,
  isAlwaysFirst = 0x4,
  isNeverFirst = 0x8,
  drawsIntoScreen = 0x10,
  isNeverLastOnScreen = 0x20,
};
