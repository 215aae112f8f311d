// Image sequences and the place on the screen where they draw.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/image_sequences.h"

enum SequenceLockFlags : std::uint32_t {
  lockShieldsCursor = 0x1,  // until the frame is completed
  lockTakesPort = 0x2,      // for a frame that is drawn now; else for one whose time has come
  lockTellsNobody = 0x4,    // other sequences over the same place do not hear of it
  unlockShowsLater = 0x8,   // nothing new is to be seen yet
};

extern "C" {

// --- For codecs that draw a frame when its time has come: they draw between these two. `pixels`, which may
// be NULL, receives the place where the last frame went, with a plain address. Give the same flags to both.
// paramErr before the first frame.
OSErr ICMSequenceLockBits(ICMSequence sequence, PixMap* pixels, std::uint32_t flags);
OSErr ICMSequenceUnlockBits(ICMSequence sequence, std::uint32_t flags);
// Keeps the cursor out of the frame's place until the frame is completed.
OSErr ICMShieldSequenceCursor(ICMSequence sequence);

// Lets frames be put together in memory of the client's own, where the codec allows that. The memory must
// live until there is another one, or the sequence ends. Always answers 0.
OSErr ICMSequenceDataPtrHACK(ICMSequence sequence, void* pixels, std::int32_t rowBytes);

// When others draw over the place of a sequence, its frames that still wait for their time are dropped. The
// one procedure that is told of it hears this for all sequences; NULL: nobody is told. Always answers 0.
OSErr ICMSetSequenceOverdrawnCallback(ICMSequenceOverdrawnCallbackUPP procedure, Word refCon);

// Draws in its window's next update what codecs show beside the window's own pixels: call it when the window
// of the port was moved. Always answers 0.
OSErr WindowMoved(CGrafPtr port);

// --- Video outputs: components of type 'vout', which know the best codecs for their device. One serves the
// sequences of a port, or one sequence; 0 for any. videoOutputTaken when another output has the same device,
// port or sequence already.
OSErr ICMInstallVideoOutput(ComponentInstance output, std::uint32_t device, CGrafPtr port,
                            ICMSequence sequence);
OSErr ICMRemoveVideoOutput(ComponentInstance output);

}  // extern "C"
