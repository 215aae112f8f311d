// Presentations: streams that a component, the conductor, sends or receives, and how they are shown.
//
// A presentation and each of its streams have a number, which is never 0. Where a call takes both, stream 0
// stands for the presentation itself, and presentation 0 for the one that the stream belongs to. All calls
// belong to one thread. They answer paramErr for a number that nothing has, and noConductor while there is no
// conductor.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "host/grevel.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

using KMSPresentation = std::uint32_t;
using KMSStream = std::uint32_t;
using KMSStatusHandler = std::uint32_t;

// --- How pictures and sound are shown. A record owns its clip region and its bands; a call that takes one
// copies them.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct KMSMediaParams {
  Fixed width, height;  // before the matrix
  MatrixRecord matrix;
  CGrafPtr port;
  GDHandle device;
  RgnHandle clip;  // NULL: everything
  std::int16_t graphicsMode;
  RGBColor operationColor;
  std::int16_t leftVolume, rightVolume;  // 256 is full, below 0 mute
  std::int16_t furtherLevels[2];
  std::int16_t bandCount;
  void* bands;  // of the equalizer, 4 bytes each
  std::uint8_t flag, reserved;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(KMSMediaParams) == 80);
#endif

// --- When a presentation begins to play. Times are in milliseconds.
struct KMSStartMode {
  std::int32_t version;
  std::uint32_t flags;
  std::int32_t references;
  OSType mode;                           // 'auto' not decided, 'wall' waits first, 'inst' plays soon
  std::int32_t waitTime, mediaDuration;  // how long to wait, and for how much
  std::int32_t timeout, secondTimeout;   // until the user is told more
  std::int32_t roundTripTime, connectionSpeed, instantOnFactor;
  OSType reason;  // for waiting: 'pref' the user's wish, 'cspd' a slow connection, 'mkey' a debug key, 'none'
};

// --- An edit list, as it lies in a handle. A media time of -1 makes an empty edit.
#pragma pack(push, 4)
struct KMSEdit {
  std::int64_t duration, mediaTime;
  Fixed rate;
};
struct KMSEditList {
  std::int32_t count;
  KMSEdit edits[1];
};
#pragma pack(pop)
static_assert(sizeof(KMSEdit) == 20);

// --- Making presentations

enum KMSPresentationFlags : std::uint32_t {
  kmsNoStatusHandler = 0x8,
  kmsSends = 0x10000,  // one of these two is needed
  kmsReceives = 0x20000
};

// The client hears of everything that the conductor reports, and besides of
//   'nprs'                  the number of a new presentation
//   'pvak', 'pack', 'sack'  whether preview, preroll and start worked
//   'pdon'                  its end
//   'stat'                  a KMSStatusRecord
// It gets the error, the type, the parameters and its reference constant.
struct KMSNewPresentationParams {
  std::int32_t version;  // 1; 2 with a start mode
  Handle editList;       // a copy is kept; may be NULL, as may be the media parameters
  std::uint32_t flags;
  TimeScale timeScale;  // 0: 600
  const KMSMediaParams* mediaParams;
  KMSNotificationUPP notification;
  Word refCon;
  KMSStartMode* startMode;
};
// The same in one record with the data.
struct KMSPresParams {
  OSType dataType;
  const void* data;
  std::uint32_t dataLength;
  Handle editList;
  std::uint32_t flags;
  TimeScale timeScale;
  const KMSMediaParams* mediaParams;
  KMSNotificationUPP notification;
  Word refCon;
};

// What goes on. The texts are the sender's.
struct KMSStatusRecord {
  std::int32_t status;
  char* text;
  std::int32_t detail;
  char* detailText;
};

#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 4)
#endif
struct KMSIdleParams {
  std::uint32_t reserved;
  std::int64_t time;
  std::uint32_t flags, result;  // the result is filled in
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(KMSIdleParams) == 20);
#endif

// What the user may be asked, and what an exporter gets.
struct KMSExportParams {
  static constexpr std::uint32_t asksUser = 1;
  std::int32_t version;  // 1
  OSType exporterType;   // 0: 'sdp '
  Word own;
  OSType destinationType;  // 'fspc'
  void* destination;       // an FSSpec
  Word ownToo;
  std::uint32_t flags;
  Word result;
  Word more[2];
  Component exporter;  // NULL: the default one of the type
};

extern "C" {

// The type says what the data is: 'fspc' an FSSpec, 'alis' an alias, 'dref' a type and a data
// reference, 'kmac' an atom container, 'kmat' a container and an atom in it, or what an importer or a
// conductor reads. unknownStreamData: the data is not understood, dataWithoutConductor: there is no conductor
// for it.
//
// A container has an atom 'pres' in its root, or below the atom that is given. In it 'phdr' holds three
// numbers of 32 bits, high byte first: flags, the type of the data, and the type of the atom beside it that
// holds the data. Flag 0x100: that is data to be opened in turn, and 0x200: from a handle. 'kmat' for the
// type of the atom: the conductor gets the container and the atom 'pres' instead.
OSErr KMSNewPresentationFromData(OSType type, const void* data, const std::int64_t* length,
                                 const KMSNewPresentationParams* params, KMSPresentation* presentation);
OSErr KMSNewPresentationFromFile(const FSSpec* file, const KMSNewPresentationParams* params,
                                 KMSPresentation* presentation);
OSErr KMSNewPresentationFromDataRef(Handle dataRef, OSType dataRefType,
                                    const KMSNewPresentationParams* params, KMSPresentation* presentation);
OSErr KMSNewPresentation(const KMSPresParams* params, KMSPresentation* presentation);
OSErr KMSDisposePresentation(KMSPresentation presentation, std::uint32_t flags);
// Always streamingNotSupported.
OSErr KMSNewSourcer(const void* params, const void* initParams, std::uint32_t flags, Word* sourcer);

// --- Streams

OSErr KMSPresNewStream(KMSPresentation presentation, OSType type, const void* data, std::uint32_t length,
                       std::uint32_t flags, KMSStream* stream);
// It is gone when the conductor says so.
OSErr KMSDisposeStream(KMSStream stream, std::uint32_t flags);
std::int32_t KMSPresGetNumStreams(KMSPresentation presentation);
KMSStream KMSPresGetIndStream(KMSPresentation presentation, std::int32_t index);  // from 1
// These answer 0 when there is none.
KMSPresentation KMSGetStreamPresentation(KMSStream stream);
ComponentInstance KMSGetStreamMediaComponent(KMSStream stream);
KMSPresentation KMSGetConductorPresentation(ComponentInstance conductor);
ComponentInstance KMSPresGetConductor(KMSPresentation presentation);

// --- Playing. The client's procedure hears whether preview, preroll and start worked.

OSErr KMSPresPreview(KMSPresentation presentation, KMSStream stream, const std::int64_t* time, Fixed rate,
                     std::uint32_t flags);
OSErr KMSPresPreroll(KMSPresentation presentation, KMSStream stream, std::uint32_t time, Fixed rate,
                     std::uint32_t flags);
OSErr KMSPresPreroll64(KMSPresentation presentation, KMSStream stream, const std::int64_t* time, Fixed rate,
                       std::uint32_t flags);
OSErr KMSPresStart(KMSPresentation presentation, KMSStream stream, std::uint32_t flags);
OSErr KMSPresStop(KMSPresentation presentation, KMSStream stream, std::uint32_t flags);
OSErr KMSPresSkipTo(KMSPresentation presentation, std::uint32_t time);
OSErr KMSPresSkipTo64(KMSPresentation presentation, const std::int64_t* time);
// Gives time to the status handler and the conductor of a presentation, or of all of them; `params` may be
// NULL. Modules of streams that the client has made itself get none: they want KMSModIdleStream.
void KMSPresIdle(KMSPresentation presentation, KMSIdleParams* params);
OSErr KMSPresGetTimeBase(KMSPresentation presentation, TimeBase* base);
OSErr KMSPresGetTimeScale(KMSPresentation presentation, TimeScale* scale);
OSErr KMSPresSetPreferredRate(KMSPresentation presentation, Fixed rate, std::uint32_t flags);
OSErr KMSPresGetPreferredRate(KMSPresentation presentation, Fixed* rate);

// --- Pictures and sound

OSErr KMSPresSetDimensions(KMSPresentation presentation, KMSStream stream, Fixed width, Fixed height);
OSErr KMSPresGetDimensions(KMSPresentation presentation, KMSStream stream, Fixed* width, Fixed* height);
OSErr KMSPresSetGWorld(KMSPresentation presentation, KMSStream stream, CGrafPtr port, GDHandle device);
OSErr KMSPresGetGWorld(KMSPresentation presentation, KMSStream stream, CGrafPtr* port, GDHandle* device);
// The context is retained; the caller of the second one must retain it.
OSErr KMSPresSetVisualContext(KMSPresentation presentation, KMSStream stream, KMVisualContext context);
OSErr KMSPresGetVisualContext(KMSPresentation presentation, KMSStream stream, KMVisualContext* context);
OSErr KMSPresSetClip(KMSPresentation presentation, KMSStream stream, RgnHandle clip);
OSErr KMSPresGetClip(KMSPresentation presentation, KMSStream stream, RgnHandle* clip);  // the caller's
OSErr KMSPresSetMatrix(KMSPresentation presentation, KMSStream stream, const MatrixRecord* matrix);
OSErr KMSPresGetMatrix(KMSPresentation presentation, KMSStream stream, MatrixRecord* matrix);
OSErr KMSPresSetGraphicsMode(KMSPresentation presentation, KMSStream stream, std::int16_t mode,
                             const RGBColor* color);
OSErr KMSPresGetGraphicsMode(KMSPresentation presentation, KMSStream stream, std::int16_t* mode,
                             RGBColor* color);
OSErr KMSPresGetPicture(KMSPresentation presentation, KMSStream stream, PicHandle* picture);
OSErr KMSPresInvalidateRegion(KMSPresentation presentation, RgnHandle region);
OSErr KMSPresSetVolumes(KMSPresentation presentation, KMSStream stream, std::int16_t left,
                        std::int16_t right);
OSErr KMSPresGetVolumes(KMSPresentation presentation, KMSStream stream, std::int16_t* left,
                        std::int16_t* right);

// --- Settings. A new presentation is neither enabled nor presenting until somebody says so.

OSErr KMSPresSetEnable(KMSPresentation presentation, KMSStream stream, bool isEnabled);
OSErr KMSPresGetEnable(KMSPresentation presentation, KMSStream stream, bool* isEnabled);
OSErr KMSPresSetPresenting(KMSPresentation presentation, KMSStream stream, bool isPresenting);
OSErr KMSPresGetPresenting(KMSPresentation presentation, KMSStream stream, bool* isPresenting);
OSErr KMSPresSetActiveSegment(KMSPresentation presentation, KMSStream stream, const std::int64_t* start,
                              const std::int64_t* duration);
OSErr KMSPresGetActiveSegment(KMSPresentation presentation, KMSStream stream, std::int64_t* start,
                              std::int64_t* duration);
OSErr KMSPresSetPlayHints(KMSPresentation presentation, KMSStream stream, std::uint32_t hints,
                          std::uint32_t mask);
OSErr KMSPresGetPlayHints(KMSPresentation presentation, KMSStream stream, std::uint32_t* hints);
OSErr KMSPresSetFlags(KMSPresentation presentation, std::uint32_t flags, std::uint32_t mask);
OSErr KMSPresGetFlags(KMSPresentation presentation, std::uint32_t* flags);
OSErr KMSPresSetNotificationProc(KMSPresentation presentation, KMSNotificationUPP procedure, Word refCon);
OSErr KMSPresGetNotificationProc(KMSPresentation presentation, KMSNotificationUPP* procedure, Word* refCon);
OSErr KMSPresHasCharacteristic(KMSPresentation presentation, KMSStream stream, OSType characteristic,
                               bool* answer);

// 'iatm' is a copy of the atom container that the presentation came from, 'elst' its edit list (the copy that
// it keeps), 'mstd' and 'nstd' are its status handler's; 'smod' (a KMSStartMode**) can only be set, and
// 'logi' with NULL looks anew whether the user wants a log. Everything else is between the client and the
// conductor.
OSErr KMSPresGetInfo(KMSPresentation presentation, KMSStream stream, OSType what, void* value);
OSErr KMSPresSetInfo(KMSPresentation presentation, KMSStream stream, OSType what, void* value);
OSErr KMSPresGetPropertyInfo(KMSPresentation presentation, KMSStream stream, OSType propertyClass,
                             OSType property, OSType* type, std::uint32_t* size, std::uint32_t* flags);
OSErr KMSPresGetProperty(KMSPresentation presentation, KMSStream stream, OSType propertyClass,
                         OSType property, std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr KMSPresSetProperty(KMSPresentation presentation, KMSStream stream, OSType propertyClass,
                         OSType property, std::uint32_t size, const void* value);

// The conductor's settings, in a new atom container. Its dialog gets three arguments as they are.
OSErr KMSPresGetSettings(KMSPresentation presentation, KMSStream stream, KMAtomContainer* settings,
                         std::uint32_t flags);
OSErr KMSPresSetSettings(KMSPresentation presentation, KMSStream stream, KMAtomContainer settings,
                         std::uint32_t flags);
OSErr KMSPresGetSettingsAsText(KMSPresentation presentation, KMSStream stream, OSType settingsType,
                               OSType format, Handle* text, KMSPanelFilterUPP filter, Word refCon);
OSErr KMSPresSettingsDialog(KMSPresentation presentation, KMSStream stream, Word first, Word second,
                            Word third);
OSErr KMSPresSettingsDialogWithFilters(KMSPresentation presentation, KMSStream stream, Word first,
                                       Word second, Word third, Word filter, Word refCon);

// Sourcers are the conductor's business.
OSErr KMSPresAddSourcer(KMSPresentation presentation, KMSStream stream, Word sourcer, std::uint32_t flags);
OSErr KMSPresRemoveSourcer(KMSPresentation presentation, KMSStream stream, Word sourcer, std::uint32_t flags);
std::int32_t KMSPresGetNumSourcers(KMSPresentation presentation, KMSStream stream);
OSErr KMSPresGetIndSourcer(KMSPresentation presentation, KMSStream stream, std::int32_t index, Word* sourcer);

// --- The status handler, which tells the user what goes on. 0: none. One that is `owned` is disposed of.

OSErr KMSPresSetStatusHandler(KMSPresentation presentation, KMSStatusHandler handler, bool owned);
OSErr KMSPresGetStatusHandler(KMSPresentation presentation, KMSStatusHandler* handler);
OSErr KMSPresSetStatusFlags(KMSPresentation presentation, std::uint32_t flags, std::uint32_t mask);
// Whether it is shown where, and as loud as, the presentation is.
OSErr KMSPresSetSendMediaParamsToStatusH(KMSPresentation presentation, bool sends);

// Writes the description of a presentation with a streaming exporter. NULL asks the user where to.
OSErr KMSPresExport(KMSPresentation presentation, KMSStream stream, KMSExportParams* params);

}  // extern "C"
