// Calls that stay for programs of earlier systems. Most of them have nothing left to do.
#pragma once

#include "host/types.h"

extern "C" {

std::int32_t KMsyscall();

// Says that an extension file was loaded; nothing waits for one.
void KinemoExtensionLoaded(OSType code);

// Prints a back-trace when the private library that makes one is there, and says so otherwise.
void KMDebugShowMeTheBackTrace(Word argument);

// Network connections once were reserved, and data put aside for later, with these. The first five answer 0
// whatever they are given and write nothing; the others answer paramErr, and KMGetStashedData clears the
// buffer.
OSErr KMBandwidthRequest(...);
OSErr KMBandwidthRequestForTimeBase(...);
OSErr KMBandwidthRelease(...);
OSErr KMScheduledBandwidthRequest(...);
OSErr KMScheduledBandwidthRelease(...);
OSErr KMAddStashedData(...);
OSErr KMRemoveStashedData(...);
OSErr KMGetStashedData(Word, Word, Word, Word, Word, void* buffer, Size size);

// Streaming calls that do nothing here. The first four answer unimplementedEntry, the others 0 or NULL, and
// all of them leave the movies error as it is.
OSErr KMSTrackHinterSetSettingsFromAtomContainerAtAtom(...);
OSErr KMSTrackHinterGetSettingsIntoAtomContainerAtAtom(...);
OSErr KMSNewPresentationFromAtomContainer(...);
OSErr KMSPresPreview64(...);
void* NewKMSTrackHinterProgressUPP(...);
std::int32_t InvokeKMSTrackHinterProgressUPP(...);
std::int32_t DisposeKMSTrackHinterProgressUPP(...);

// Image sequences once had a part in drawing the cursor and in the screens' blanking. These do nothing, and
// answer 0 or NULL.
OSErr NewCursorNotify(...);
OSErr DisposeCursorNotify(...);
OSErr SetCursorNotifyRect(...);
OSErr CursorShielded(...);
void InstallDeferredCursorTask(...);
OSErr MakeImageBuffer(...);
void* FindChannel(...);
OSErr InstallVBlanks(...);
void RemoveVBlanks(...);

// Codecs once called these to get all memory that there is, and to end a program. They do nothing.
std::int32_t SetMaxZone();  // 0
void ICMExitToShell();
std::int32_t SelectorForOrrinToDelete();  // -1

}  // extern "C"
