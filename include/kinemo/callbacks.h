// Procedures that clients and plug-ins hand to the library and to each other.
//
//   KINEMO_CALLBACK(TrackTransferUPP, OSErr, Track, Word)
//
// is the type TrackTransferUPP, a procedure that takes a Track and a Word and answers an OSErr, with
//
//   NewTrackTransferUPP(procedure)                 answers the procedure
//   DisposeTrackTransferUPP(procedure)             does nothing
//   InvokeTrackTransferUPP(track, word, procedure) calls it
//
// A last parameter of type Word is the reference constant that was given together with the procedure. Never
// cast one of these types to another: arguments of other types travel in other places.
//
// No C++ exception may leave a procedure. On one of the library's own threads it would end the program, and elsewhere it
// breaks off whatever the library is doing there, and reaches the program or is answered as the fault of a plug-in.
#pragma once

#include "host/component_call.h"
#include "kinemo/types.h"

struct PublicMovieReadState;
struct PublicMovieWriteState;
struct RegionRecord;

// A record that begins with a link and a KMSyncTaskUPP, which movie tasking calls once.
struct KMSyncTaskRecord;
using KMSyncTask = KMSyncTaskRecord*;

#ifndef KINEMO_CALLBACK
#define KINEMO_CALLBACK(type, result, ...)       \
  using type = result (*)(__VA_ARGS__);          \
  extern "C" type New##type(type procedure);     \
  extern "C" void Dispose##type(type procedure); \
  extern "C" result Invoke##type(__VA_ARGS__ __VA_OPT__(, ) type procedure);
#endif

// clang-format off
// ---- Image codecs and image compression
KINEMO_CALLBACK(ImageCodecTimeTriggerUPP,             ComponentResult, Word)
KINEMO_CALLBACK(ImageCodecDrawBandCompleteUPP,        ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(ImageCodecMPDrawBandUPP,              ComponentResult, Word, Word)
KINEMO_CALLBACK(ICMDataUPP,                           ComponentResult, Word, Word, Word)  // &reading position, bytes needed, reference constant; other than 0 ends the frame
KINEMO_CALLBACK(ICMFlushUPP,                          ComponentResult, Word, Word, Word)  // data, size, reference constant; other than 0 ends the frame
KINEMO_CALLBACK(ICMCompletionUPP,                     ComponentResult, Word, Word, Word)  // error, CompletionFlags, reference constant
KINEMO_CALLBACK(ICMProgressUPP,                       ComponentResult, Word, Word, Word)  // message (0 open, 1 update, 2 close), part done, reference constant; other than 0 stops
KINEMO_CALLBACK(StdPixUPP,                            ComponentResult, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(GVPixUPP,                             ComponentResult, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(ICMAlignmentUPP,                      void, Rect*, Word)  // may move the rectangle
KINEMO_CALLBACK(ICMCursorShieldedUPP,                 ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(ICMMemoryDisposedUPP,                 ComponentResult, Word, Word)  // memory, reference constant
KINEMO_CALLBACK(ICMSequenceOverdrawnCallbackUPP,      ComponentResult, Word, Word, Word, Word)  // sequence, port, 0, reference constant
KINEMO_CALLBACK(ICMConvertDataFormatUPP,              ComponentResult, Word, Word, Word, Word, Word, Word, Word, Word)  // reference constant, flags, wanted description, description, data, size, &new data, &new size
KINEMO_CALLBACK(KMComponentPropertyListenerUPP,       void, Word, OSType, OSType, Word)  // notifier, class, property, reference constant
KINEMO_CALLBACK(KMComponentPropertyListenerFilterUPP, bool, const void*, void*, Word, OSType, OSType, KMComponentPropertyListenerUPP, Word, Word)  // listeners, *context, notifier, class, property, listener, its reference constant, filter data; true: call it

// ---- Movie toolbox
KINEMO_CALLBACK(PrePrerollCompleteUPP,             void, Movie, OSErr, Word)  // the movie is ready to preroll
KINEMO_CALLBACK(CancelledDataUPP,                  ComponentResult, Word, Word)
KINEMO_CALLBACK(KMCallBackUPP,                     void, KMCallBack, Word)  // the callback, reference constant
KINEMO_CALLBACK(KMSyncTaskUPP,                     void, KMSyncTask)
KINEMO_CALLBACK(MovieRgnCoverUPP,                  OSErr, Movie, RegionRecord**, Word)  // the region to cover or uncover
KINEMO_CALLBACK(MovieProgressUPP,                  OSErr, Movie, std::int16_t, std::int16_t, Fixed, Word)  // message (0 open, 1 update, 2 close), operation, part done, reference constant
KINEMO_CALLBACK(MovieDrawingCompleteUPP,           OSErr, Movie, Word)
KINEMO_CALLBACK(TrackTransferUPP,                  OSErr, Track, Word)
KINEMO_CALLBACK(GetMovieUPP,                       OSErr, std::int32_t, std::int32_t, void*, Word)  // offset, size, destination, reference constant
KINEMO_CALLBACK(MoviePreviewCallOutUPP,            bool, Word)  // true stops the preview
KINEMO_CALLBACK(TextMediaUPP,                      ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(ActionsUPP,                        ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(DoMCActionUPP,                     ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(MovieExecuteWiredActionsUPP,       OSErr, Movie, Word, std::int32_t, KMAtomContainer)  // movie, reference constant, flags, actions
KINEMO_CALLBACK(MoviePrePrerollCompleteUPP,        void, ComponentInstance, OSErr, Word)  // a media handler tells its movie that it is ready
KINEMO_CALLBACK(KMNextTaskNeededSoonerCallbackUPP, void, TimeValue, std::uint32_t, Word)  // time left, flags, reference constant
KINEMO_CALLBACK(MoviesErrorUPP,                    void, OSErr, Word)  // the error that was recorded
KINEMO_CALLBACK(TweenerDataUPP,                    ComponentResult, Word, Word, Word, Word, Word, Word, Word, Word)  // *KMTweenRecord, value, its size, 1, 0, 0, 0, 0
KINEMO_CALLBACK(KMEffectListFilterUPP,             ComponentResult, Word, Word, Word, Word, Word, Word)  // component, its number of sources, the same, major class, minor class, reference constant; 0: not listed
KINEMO_CALLBACK(MCActionFilterUPP,                 ComponentResult, Word, Word, Word)  // controller, action, parameter; other than 0: the action is done
KINEMO_CALLBACK(MCActionFilterWithRefConUPP,       ComponentResult, Word, Word, Word, Word)  // controller, action, parameter, reference constant
KINEMO_CALLBACK(MCActionNotificationUPP,           ComponentResult, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(KMMoviePropertyListenerUPP,        void, Word, OSType, OSType, Word)  // as for components; the notifier is the movie
KINEMO_CALLBACK(KMTrackPropertyListenerUPP,        void, Word, OSType, OSType, Word)  // the notifier is the track
KINEMO_CALLBACK(KMBandwidthNotificationUPP,        ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(ForEachMediaUPP,                   OSErr, Media, Word)
KINEMO_CALLBACK(ForEachTrackUPP,                   OSErr, Track, Word)

// ---- Other procedure hooks
KINEMO_CALLBACK(ExitToShellUPP, void)
KINEMO_CALLBACK(PBOpenUPP,      ComponentResult)
KINEMO_CALLBACK(EraseUPP,       void, const Rect*)

// ---- Movie files, atoms and data
KINEMO_CALLBACK(UseThisTrackForTimeTableUPP,      bool, Word, Movie, std::int32_t)  // reference constant, movie, track ID
KINEMO_CALLBACK(GetMoreMovieDataUPP,              OSErr, PublicMovieReadState*, std::int32_t)  // bytes needed
KINEMO_CALLBACK(GetAtomLeafUPP,                   OSErr, PublicMovieReadState*, Word)  // reads one atom
KINEMO_CALLBACK(PutNeedRoomUPP,                   OSErr, PublicMovieWriteState*, std::int32_t)  // bytes to come
KINEMO_CALLBACK(PutPatchLongUPP,                  OSErr, PublicMovieWriteState*, std::uint32_t, std::uint32_t)  // position, value
KINEMO_CALLBACK(KMDataStashValueDisposeUPP,       ComponentResult, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(KMDataDoneCompleteUPP,            ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(KMAllDataDoneCompleteUPP,         ComponentResult, Word, Word)
KINEMO_CALLBACK(KMMissingSoftwareCallbackUPP,     ComponentResult, Word, Word, Word, Word, Word, Word)  // 'done', 0, 0, &nothing, 0, reference constant
KINEMO_CALLBACK(KMProcessPropertyListenerUPP,     void, OSType, OSType, Word)  // class, property, reference constant
KINEMO_CALLBACK(KMMovieStatusPropertyListenerUPP, void, Word, OSType, OSType, Word)  // as for movies; the notifier is the status
KINEMO_CALLBACK(KMFlattenCallBackUPP,             OSErr, OSType, OSType, std::uint32_t, void*, Word, Word)  // class, property, size, &value, NULL, reference constant; an error: not given
KINEMO_CALLBACK(KMWorkContextDataReleaseUPP,      void, Word, Word)  // value, reference constant

// ---- Profiles, allocators, hash tables, memory pools, messages
KINEMO_CALLBACK(KMUpdateMovieProfileCallbackUPP, ComponentResult, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(KMUpdateTrackProfileCallbackUPP, ComponentResult, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(KMAllocatorAllocateUPP,          ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(KMAllocatorReallocateUPP,        ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(KMAllocatorFreeUPP,              ComponentResult, Word, Word)
KINEMO_CALLBACK(KMAllocatorDisposeAllocatorUPP,  ComponentResult, Word)
KINEMO_CALLBACK(KMGenerateHashValueUPP,          std::uint32_t, Word, Word)  // key, reference constant
KINEMO_CALLBACK(KMHashKeysAreEqualUPP,           bool, Word, Word, Word)  // key, stored key, reference constant
KINEMO_CALLBACK(KMRetainKeyAndValueUPP,          OSErr, Word*, Word*, Word)  // may replace key and value
KINEMO_CALLBACK(KMReleaseKeyAndValueUPP,         void, Word, Word, Word)  // key, value, reference constant
KINEMO_CALLBACK(KMMemPoolCallBackUPP,            bool, void*, Word)  // block, reference constant; false stops
KINEMO_CALLBACK(KMMessageDispatchUPP,            std::int32_t, ComponentMessage, OSType, OSType, std::uint32_t, Word)  // message, its class and identifier, 0, reference constant; an error number

// ---- Dialogs and export
KINEMO_CALLBACK(UpdaterAppHandleMenuEventUPP,       ComponentResult, Word, Word)
KINEMO_CALLBACK(SCModalFilterUPP,                   ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(SCModalHookUPP,                     ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(MovieExportGetDataUPP,              ComponentResult, Word, Word)
KINEMO_CALLBACK(MovieExportGetPropertyUPP,          ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(MovieExportStageReachedCallbackUPP, ComponentResult, Word, Word, Word, Word, Word, Word)

// ---- Data handlers, video digitizers and XML parsing
KINEMO_CALLBACK(DataHCompletionUPP,              void, Word, Word, OSErr)  // address of the bytes or of the size, reference constant, result
KINEMO_CALLBACK(VdigIntUPP,                      ComponentResult, Word, Word)
KINEMO_CALLBACK(StartDocumentHandlerUPP,         ComponentResult, Word)  // what the parser calls: an error stops it
KINEMO_CALLBACK(EndDocumentHandlerUPP,           ComponentResult, Word)
KINEMO_CALLBACK(StartElementHandlerUPP,          ComponentResult, const char*, const char**, Word)  // name; names and values of the attributes, then NULL
KINEMO_CALLBACK(EndElementHandlerUPP,            ComponentResult, const char*, Word)  // name
KINEMO_CALLBACK(CharDataHandlerUPP,              ComponentResult, const char*, Word)
KINEMO_CALLBACK(PreprocessInstructionHandlerUPP, ComponentResult, const char*, const char**, Word)
KINEMO_CALLBACK(CommentHandlerUPP,               ComponentResult, const char*, Word)
KINEMO_CALLBACK(CDataHandlerUPP,                 ComponentResult, const char*, Word)

// ---- Sequence grabbing
KINEMO_CALLBACK(SGDataUPP,                       ComponentResult, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SGModalFilterUPP,                ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(SGGrabBottleUPP,                 ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(SGGrabCompleteBottleUPP,         ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(SGDisplayBottleUPP,              ComponentResult, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SGCompressBottleUPP,             ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(SGCompressCompleteBottleUPP,     ComponentResult, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SGAddFrameBottleUPP,             ComponentResult, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SGTransferFrameBottleUPP,        ComponentResult, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SGGrabCompressCompleteBottleUPP, ComponentResult, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SGDisplayCompressBottleUPP,      ComponentResult, Word, Word, Word, Word, Word, Word)

// ---- Music and the tune player
KINEMO_CALLBACK(MusicMIDIReadHookUPP, ComponentResult, Word, Word)
KINEMO_CALLBACK(MusicMIDISendUPP,     ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(MusicOfflineDataUPP,  ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(TuneCallBackUPP,      ComponentResult, Word, Word)
KINEMO_CALLBACK(TunePlayCallBackUPP,  ComponentResult, Word, Word, Word)

// ---- Panoramas
KINEMO_CALLBACK(KMVRLeavingNodeUPP,       ComponentResult, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(KMVREnteringNodeUPP,      ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(KMVRMouseOverHotSpotUPP,  ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(KMVRImagingCompleteUPP,   ComponentResult, Word, Word)
KINEMO_CALLBACK(KMVRBackBufferImagingUPP, ComponentResult, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(KMVRInterceptUPP,         ComponentResult, Word, Word, Word, Word)

// ---- Blitters, sequence filters and the channel guide
KINEMO_CALLBACK(YUVPtrsUPP,            ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(BlitterUPP,            ComponentResult, Word)
KINEMO_CALLBACK(SequenceFilterDataUPP, ComponentResult, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SFModalFilterUPP,      ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(CGNotificationUPP,     ComponentResult, Word, Word, Word)

// ---- Streaming
KINEMO_CALLBACK(KMSDialogSettingsUPP,     ComponentResult, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(KMSSourcerDataReleaseUPP, ComponentResult, Word, Word)
KINEMO_CALLBACK(KMSStreamModuleUPP,       ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(RTPMPDataReleaseUPP,      ComponentResult, Word, Word)
KINEMO_CALLBACK(RTPPBCallbackUPP,         ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(KMSNotificationUPP,       ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(KMSPanelFilterUPP,        ComponentResult, Word, Word)
KINEMO_CALLBACK(KMSModalFilterUPP,        ComponentResult, Word, Word, Word, Word)
KINEMO_CALLBACK(KMSDataDispatchFilterUPP, ComponentResult, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALLBACK(SHChunkDataReleaseUPP,    ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(SHNotificationUPP,        ComponentResult, Word, Word, Word)
KINEMO_CALLBACK(SHSendDataUPP,            ComponentResult, Word, Word)  // *KMSStatusFrame, reference constant
// clang-format on
