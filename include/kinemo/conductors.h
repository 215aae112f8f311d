// What a presentation and its conductor tell each other: records for those who write conductors.
//
// A conductor is a component of type 'conr', or 'cons' for presentations that send; its subtype is the type
// of the data that it reads. It needs KMSCondInitialize (kinemo/calls/stream_conductor.h). Clients get
// plugInLacksCall from calls that it does not answer.
//
// A conductor reports to the procedure that it was initialised with, with the type of a notification and its
// parameters. The presentation understands those below and hands them all on to the client.
#pragma once

#include "kinemo/presentations.h"

#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 4)
#endif
// What KMSCondInitialize gets.
struct KMSCondInitParams {
  OSType dataType;
  const void* data;
  std::int64_t dataLength;
  Handle editList;
  std::uint32_t flags, reserved;
  TimeBase timeBase;
  TimeScale timeScale;
  const KMSMediaParams* mediaParams;
  KMSStartMode* startMode;  // NULL when the presentation sends
  KMSNotificationUPP notification;
  Word refCon;
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(KMSCondInitParams) == 52);
#endif

// 'pack' and 'sack': a preroll and a start have come to their end, with this error. No parameters.

// 'mnst': makes a stream. The conductor in question may be another one.
struct KMSNewStreamNotification {
  OSType dataType;
  const void* data;
  std::uint32_t dataLength;
  ComponentInstance conductor;
  std::uint32_t flags;
  KMSStream stream;  // filled in
};

// 'stch': a stream has this media component now. 'stgn' begins in the same way: the stream is gone.
struct KMSStreamNotification {
  KMSStream stream;
  ComponentInstance mediaComponent;
};

// 'dura': how long it all is. The largest number stands for unknown.
struct KMSDurationNotification {
  std::uint32_t reserved;
  TimeScale scale;
  std::int64_t duration;
};

// 'clok': this clock drives the presentation from now on, or with NULL no longer.
struct KMSClockNotification {
  Word owner;
  ComponentInstance clock;
};

// 'err ': the first word is the address of a text about the error.
// 'smdc': the media have begun. 'nbrm': nothing needs to be buffered.

// 'stat' is a KMSStatusRecord, and 'stax' one with more.
struct KMSStatusRecordEx {
  KMSStatusRecord status;
  std::uint32_t version, reserved;
  Fixed value;  // for the mark ^0 in the texts of status 52
  Word more[7];
};

// 'sttx' of KMSCondGetInfo: the settings as a text for the user.
struct KMSSettingsTextRequest {
  OSType settingsType, format;  // 'set1'
  Handle text;                  // filled in
  KMSPanelFilterUPP filter;
  Word refCon;
};

// 'logi' of KMSCondSetInfo: where the statistics go.
struct KMSLoggingRecord {
  OSType type;  // 'strt'
  struct KMSLog* log;
  OSType logType;       // 'stfl' full or 'stab' abbreviated
  std::uint32_t flags;  // 0x80000000: the user wants a log
  std::uint64_t start;  // in microseconds
};
#if __SIZEOF_POINTER__ == 4
static_assert(sizeof(KMSStatusRecordEx) == 56 && sizeof(KMSLoggingRecord) == 24);
#endif
