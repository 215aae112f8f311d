// Software that a movie needs and that is not installed here, and updates of what is. All of it is for the
// main thread; on others the calls answer 0 and do nothing.
//
// What is missing is collected, and a moment later the user is told, once. That happens only where the
// process property 'kges'/'miss' is set. A program that installs packages makes requests of the library: see
// examples/updater.
#pragma once

#include "host/big.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// Comes with a request of another program.
struct KMMissingSoftwareRequest {
  static constexpr std::uint32_t hasHandedOn = 0x1, leavesSystemPackages = 0x2;  // flags
  static constexpr std::uint32_t isConnected = 0x1;                              // network

  std::uint32_t reserved;
  std::uint32_t version;  // 1
  std::uint32_t flags;
  std::uint32_t alsoReserved;
  std::uint32_t network;  // the library notes that the user was asked for a connection
};

// What KMReportMissingSoftware does. Without one of these an item that is missing is recorded.
enum KMMissingSoftwareFlags : std::uint32_t {
  installMissingNow = 0x0001,
  keepFlagsMask = 0x0002,  // of the description
  recordQuietly = 0x0004,  // nobody is told because of it
  requestInstallation =
      0x0008,                  // soon; with installMissingNow the user is asked whether all shall be updated
  recordAgain = 0x0010,        // although the user has heard of it
  getFullList = 0x0020,        // the server's list of packages, as text, into the handle at `target`
  installNamed = 0x0040,       // `target`: a handle of names, each behind its length
  installFiles = 0x0080,       // `target`: a handle of FSSpecs
  requestBySelector = 0x0100,  // see below
  itemHasName = 0x0200,        // `target` is a type and `description` a zero-terminated name
  doPendingWork = 0x1000,
  doDeferredActions = 0x2000,
};

// Which component KMAddDeferredAction means, and how it is called. All numbers are big-endian.
struct StoredDescription {
  Big<OSType> type, subtype, manufacturer;
  Big<std::uint32_t> flags, flagsMask;
};
static_assert(sizeof(StoredDescription) == 20);
struct ComponentLocator {
  static constexpr std::uint32_t runsAlone = 0x1;  // flags: a beginning and an end for each action

  Big<std::uint32_t> size;  // of all, with the messages
  Big<std::uint32_t> flags;
  Big<std::uint32_t> component;  // 0: the first one of this description
  StoredDescription description;
  Big<std::uint32_t> messageCount;
};
static_assert(sizeof(ComponentLocator) == 36);
// These follow the locator: 'dbeg' comes before a component's actions, 'defr' for each of them, 'dend' behind
// the last one. The component is called by the selector, with the kind of the parameter and the parameter.
struct LocatorMessage {
  Big<OSType> message;
  Big<std::uint32_t> selector;  // the low 16 bits
};

extern "C" {

// Records what is missing: `description` is that of a component, or NULL, and then `target` is the
// placeholder of one. The message, a handle with a text for the user, may be NULL.
//
// With requestBySelector `message` is one of these, and `description` a KMMissingSoftwareRequest or NULL:
//   'gmpl'  the names of the packages that what is missing needs, into the handle at `target`, which is NULL
//           when there are none; each behind its length
//   'inpl'  installs packages of these names: `target` is such a handle
//   'gful'  the server's list of packages, as text, into the handle at `target`
//   'inpf'  installs package files: `target` is a handle of FSSpecs
//   'dfop'  runs what a program has left for the updater: `target` is the preference 'updt'
//   'rmms'  forgets all that is missing
OSErr KMReportMissingSoftware(Word target, Word description, Word message, std::uint32_t flags);

// Whether the user will still be told something. Then the procedure is called, once, when that is over: with
// 'done', three values without meaning in between, and at the end the reference constant. Always 0.
OSErr KMGetMissingSoftwareNotificationInfo(Word reserved, std::uint32_t* pending,
                                           KMMissingSoftwareCallbackUPP procedure, Word refCon);

// Lets a component do something when the present work is over, in about two seconds. The locator, of kind
// 'cmpt', is a ComponentLocator with its messages; the parameter is a handle ('hndl'), a block that begins
// with its size in 32 bits, big-endian, ('pntr') or none (0). Both are copied. Flag 1 adds what is there
// already once more, flag 4 leaves the time open.
OSErr KMAddDeferredAction(std::uint32_t flags, OSType locatorKind, Word locator, OSType parameterKind,
                          Word parameter);

// Looks for news from the vendor. With NULL and 0 it begins when the last time is a week ago, and goes on while
// movies play: a program calls that when it has opened a movie from an address, with the process property
// 'kges'/'aupd' set before. Without such a movie nothing is asked. Flag 1: at once, with a dialog.
void DoMovieUpdateCheck(Movie movie, std::uint32_t flags);

}  // extern "C"
