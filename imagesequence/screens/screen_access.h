// The destination while a sequence draws there: the cursor, and others who draw there too.
#pragma once

#include "imagesequence/sequence.h"
#include "kinemo/sequence_screens.h"

// Keeps the cursor out of the sequence's place, or lets it in again. Nests.
void SetDAsync(ICMSequence sequence, bool shields);

// For who has seen that a codec has drawn there: only then the display shows it.
void tellOfDrawnDestination(ICMSequence root);

// Looks out for others who draw where frames still wait for their time: those frames would cover what is new,
// and are dropped.
void watchDestination(ICMSequence sequence);
void endWatching(SequenceShared* shared);
// Tells the other sequences of the port that this one draws over its place.
void tellOverlappingSequences(ICMSequence sequence);

// Asks the video outputs of a new sequence which codecs they prefer.
void askVideoOutputs(ICMSequence sequence);

// Whether a codec shows the frames over the window instead of in it.
bool showsOverlay(ICMSequence root);
// Draws what lies over a window into it.
void drawOverlayOntoScreen(ICMSequence root);
void drawOverlaysForPort(CGrafPtr port);
void takeOverlayAway(ICMSequence root);
