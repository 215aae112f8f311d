// Objects that scripts and clients reach by name, and the messages between them.
//
// A movie, its tracks and chapters, the user's settings: each is an object with a token, below another
// object, up to the root. Whoever makes an object answers the messages to it; others watch it with handlers.
//
// A message travels in three phases. On its way from the root down to its target it passes the handlers that
// capture; then the target answers it; then it bubbles up again past the other handlers, if it is one that
// does. Requests for properties always bubble. A handler of a cancelable message can stop it there, by an
// error or by KMStopMessagePropagation, and tell the target not to act by KMPreventDefaultMessageAction: the
// sender then gets the error, or userCanceledErr. A notification skips the target: it tells what happened to
// it.
//
//   class 'kids'  children: 'indx' 'ID  ' 'name' 'rele' find one, 'cont' counts, 'brth' makes, 'deth' removes
//   class 'prop'  properties, as in kinemo/messages.h
//   class 'cmd '  commands, by their identifier
//
// Below the root there are the movies ('moov'), the user's settings ('pref'), and what a program makes: exporters
// ('expt') by 'brth', and images ('imag') as data objects. Below a movie there are its tracks ('trak'), its controller
// ('cntr'), chapters ('chap') and the nodes of a panorama ('node').
//
//   An exporter's "EndTime" is a length, counted from its "StartTime".
//   A chapter's "EndTime" lies one unit before the next one begins, and its "Duration" counts up to there.
//
// Each object describes its properties, commands and notifications: kinemo/object_interfaces.h reads that, and
// it is what the object does. What movies tell is listed below too.
//
// All objects belong to the thread that owns the movies.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/messages.h"

inline constexpr OSErr unknownChildForm = -1731;
inline constexpr OSErr noMovieController = -2080;  // the movie's property or command needs one
inline constexpr OSErr noExporterChosen = -2185;
inline constexpr OSErr noSuchObject = -2186;   // no such child, parent or sibling
inline constexpr OSErr invalidObject = -2187;  // the token names nothing, or the way to it is broken
inline constexpr OSErr notImplementedYet = -2189;
inline constexpr OSErr languageNotInMovie = -2190;
inline constexpr OSErr unknownCommand = -2194;

// How a message travels.
enum MessageFlags : std::uint32_t { messageIsCancelable = 0x2, messageBubbles = 0x4 };

// Where a message is.
enum MessagePhase : std::uint32_t {
  messageIsResting = 0,
  messageIsCapturing = 2,
  messageIsAtTarget = 4,
  messageIsBubbling = 8
};

// Which messages a handler gets.
struct KMMessageHandlerSpec {
  KMObjectToken object;
  OSType messageClass;
  OSType id;            // 0: any
  std::uint32_t flags;  // one of the following
};
// What does not bubble comes only to handlers that capture, also to those of the object itself.
enum MessageHandlerFlags : std::uint32_t { handlesBubbling = 0x1, handlesCapture = 0x2 };

using KMMessageHandlerRef = struct OpaqueKMMessageHandlerRef*;

// What an object tells its handlers, and what comes with it.
struct KMNotificationParameter {
  const char* name;  // NULL: no further parameter
  OSType id, type;
};
struct KMNotificationDescription {
  const char* name;
  OSType messageClass, id;
  std::uint32_t flags;  // MessageFlags
  KMNotificationParameter parameters[3];
};

// All that a movie's object tells. The cancelable ones come before it happens, and a handler can prevent it. A movie
// tells of its playing, its time, its selection, its size and its edits while it has a controller, which does these
// things for it. Of several it is the one that got the movie last, from NewMovieController or, if it is a standard one,
// from MCSetMovie.
inline constexpr KMNotificationDescription movieNotifications[] = {
    {"RateChanged", 'stat', 'rate', messageBubbles | messageIsCancelable, {{"Rate", 'rate', 'fixd'}}},
    {"RateHasChanged", 'stat', 'ratd', messageBubbles, {{"Rate", 'rate', 'fixd'}}},
    {"MoviePaused", 'stat', 'paus', messageBubbles, {}},
    {"MovieStarted", 'stat', 'play', messageBubbles, {}},
    {"MovieEnded", 'stat', 'mend', messageBubbles, {}},
    {"TimeChanged", 'time', 'ctim', messageBubbles | messageIsCancelable, {{"MovieTime", 'time', 'trcd'}}},
    {"TimeHasChanged", 'time', 'dtim', messageBubbles, {{"MovieTime", 'time', 'trcd'}}},
    // A cue point that the command 'acue' or the property 'tmcb' has set; the text is there when one was given.
    {"CuePointReached", 'time', 'tmcb', messageBubbles, {{"Time", 'time', 'long'}, {"Info", 'user', 'mrst'}}},

    {"MovieEdited", 'stat', 'edit', messageBubbles, {}},
    {"DurationChanged", 'stat', 'dura', messageBubbles, {}},
    {"MovieEditStateChanged", 'stat', 'edch', messageBubbles, {{"CanEdit", 'edch', 'bool'}}},
    {"MovieSelectionChanged",
     'stat',
     'sech',
     messageBubbles,
     {{"SelectionStart", 'sels', 'trcd'}, {"SelectionDuration", 'seld', 'trcd'}}},
    {"MovieSizeChanged", 'spce', 'size', messageBubbles, {{"MovieSize", 'size', 'gvrt'}}},
    {"ChapterListChanged", 'stat', 'chap', messageBubbles, {}},
    {"ChapterChanged", 'stat', 'cnum', messageBubbles, {{"ChapterIndex", 'numb', 'long'}}},

    {"VolumeChanged", 'audi', 'cvol', messageBubbles, {{"Gain", 'volm', 'sing'}}},
    {"MuteChanged", 'audi', 'mute', messageBubbles, {{"Mute", 'mute', 'bool'}}},
    {"BalanceChanged", 'audi', 'bals', messageBubbles, {{"Balance", 'bals', 'sing'}}},
    {"TrebleChanged", 'audi', 'trbl', messageBubbles, {{"Treble", 'trbl', 'sing'}}},
    {"BassChanged", 'audi', 'bass', messageBubbles, {{"Bass", 'bass', 'sing'}}},

    // What the movie wants of its application.
    {"LinkToURL", 'vlmr', 'lurl', messageBubbles | messageIsCancelable, {{"Url", 'url_', 'text'}}},
    {"GetNextURL", 'vlmr', 'next', messageBubbles | messageIsCancelable, {{"Url", 'url_', 'text'}}},
    {"ShowMessageString", 'vlmr', 'smsg', messageBubbles, {{"MessageString", 'mstr', 'pstr'}}},
    {"ShowStatusString",
     'vlmr',
     'stts',
     messageBubbles | messageIsCancelable,
     {{"StatusString", 'stus', 'cbuf'}, {"StatusCode", 'scod', 'shor'}, {"StatusFlags", 'flag', 'ui32'}}},
    {"CloseWindow", 'vlmr', 'clos', messageBubbles | messageIsCancelable, {}},
    {"LeaveFullScreen", 'vlmr', 'fsex', messageBubbles | messageIsCancelable, {}},
    {"EnterFullScreen", 'vlmr', 'fsgo', messageBubbles | messageIsCancelable, {}},
    {"ControllerTypeChanged",
     'vlmr',
     'ctyp',
     messageBubbles | messageIsCancelable,
     {{"ControllerType", 'ctyp', 'code'}}},

    {"LoadStateChanged", 'stat', 'load', messageBubbles, {{"LoadState", 'load', 'long'}}},
    // How far the movie has arrived. These are told while the property 'doms'/'dome' is true.
    {"LoadingStarted", 'stat', 'lod2', messageBubbles, {}},
    {"DescriptionLoaded", 'stat', 'lodm', messageBubbles, {}},
    {"FirstFrameLoaded", 'stat', 'lodf', messageBubbles, {}},
    {"MovieLoaded", 'stat', 'lode', messageBubbles, {}},
    {"LoadingFailed", 'stat', 'lerr', messageBubbles, {}},
    {"LoadingAborted", 'stat', 'abrt', messageBubbles, {}},
    {"FrameCanBeShown", 'stat', 'fsho', messageBubbles, {}},
    {"MovieCanPlay", 'stat', 'cply', messageBubbles, {}},
    {"MovieCanPlayThrough", 'stat', 'thru', messageBubbles, {}},
    {"MovieWaits", 'stat', 'wait', messageBubbles, {}},
    {"DataArrived", 'dsta', 'down', messageBubbles, {}},
    {"DataStalled", 'dsta', 'stal', messageBubbles, {}},
};

extern "C" {

// ---- Objects

// The movie's own object, which is made when it has none yet.
OSErr KMGetMovieObjectToken(KMObjectToken* token, Movie movie);

// For whoever is about to dispose of a movie: takes its object away, with all objects below it.
OSErr KMNotifyMovieHasClosed(Movie movie);

// Makes an object below another one. Messages to it go to the procedure. `reserved` is 0.
OSErr KMAllocateObjectToken(KMObjectToken* token, KMObjectPrivateRef* owner, KMObjectToken parent,
                            std::uint32_t reserved, KMMessageDispatchUPP dispatch, Word refCon);

// The same for a component, which gets the messages itself. It may go by the names of other instances too. A
// component that is an object already keeps its token.
OSErr KMAllocateObjectTokenForComponent(KMObjectToken* token, KMObjectPrivateRef* owner, KMObjectToken parent,
                                        std::uint32_t reserved, ComponentInstance component,
                                        const ComponentInstance* aliases, std::int32_t aliasCount);

// What the component answers for its property 'objt'/'tokn'; noObject when it has no object. 0, for one that
// may become an object but is none yet: give 0 for `token`, and it becomes one below the movie whose children
// are being looked up. So does one whose object went with another movie.
OSErr KMGetObjectTokenForComponent(KMObjectToken* token, ComponentInstance component);

// The objects below it stay, but nothing reaches them any more. paramErr the second time.
OSErr KMDisposeObjectToken(KMObjectPrivateRef owner);

// ---- Messages

// kinemo/messages.h says what the arguments mean; `flags` are MessageFlags. The caller owns the message.
OSErr KMCreateMessage(ComponentMessage* message, Word context, MRAllocatorRef allocator, OSType messageClass,
                      OSType id, const ComponentMsgParam* parameters, std::int32_t parameterCount,
                      std::uint32_t flags);

// Send a message to an object, and answer what the object replied. The first one makes a message only if
// there is somebody to get it.
OSErr KMSendToObject(KMObjectToken object, Word context, MRAllocatorRef allocator, OSType messageClass,
                     OSType id, const ComponentMsgParam* parameters, std::int32_t parameterCount,
                     std::uint32_t flags);
OSErr KMSendMessageToObject(ComponentMessage message, KMObjectToken object, std::uint32_t flags);

// Tell the handlers of an object and of those above it what happened. For its owner.
OSErr KMPostNotification(KMObjectPrivateRef owner, Word context, MRAllocatorRef allocator,
                         OSType messageClass, OSType id, const ComponentMsgParam* parameters,
                         std::int32_t parameterCount, std::uint32_t flags);
OSErr KMPostNotificationMessage(ComponentMessage message, KMObjectPrivateRef owner, std::uint32_t flags);

// 'dead' (its default action is prevented), 'bubl' and 'stop' (it is cancelable), all 'bool'; 'targ' and
// 'curr' (the object that it is sent to, and the one where it is), 'mobj'; 'phas', 'ui32'; and the attributes
// of all component messages. Converted to the type that is wanted.
OSErr KMGetMessageAttribute(ComponentMessage message, OSType attribute, OSType wantType,
                            std::uint32_t bufferSize, void* buffer, OSType* actualType,
                            std::uint32_t* actualSize, std::uint32_t getFlags);

// For handlers. paramErr for a message that is not cancelable.
OSErr KMStopMessagePropagation(ComponentMessage message);
OSErr KMPreventDefaultMessageAction(ComponentMessage message);

OSErr KMGetMessageDefaultActionCanceled(ComponentMessage message, bool* isCanceled);
OSErr KMGetMessagePropagationCanceled(ComponentMessage message, bool* isCanceled);
OSErr KMGetMessageBubbles(ComponentMessage message, bool* bubbles);
OSErr KMGetMessageIsCancelable(ComponentMessage message, bool* isCancelable);
OSErr KMGetMessagePhase(ComponentMessage message, std::uint32_t* phase);
OSErr KMGetMessageTarget(ComponentMessage message, KMObjectToken* target);
OSErr KMGetCurrentMessageTarget(ComponentMessage message, KMObjectToken* target);

// ---- Handlers

// The handler lives until it is removed or its object goes; it may remove itself while it is called. What it
// answers is an error number. `flags` is 0. paramErr for a description without a class, or whose flags are
// not one of the two.
OSErr KMInstallMessageHandler(KMMessageHandlerRef* handler, const KMMessageHandlerSpec* spec,
                              KMMessageDispatchUPP procedure, Word refCon, std::uint32_t flags);
// Hands the messages on to a component.
OSErr KMInstallMessageHandlerForComponent(KMMessageHandlerRef* handler, const KMMessageHandlerSpec* spec,
                                          ComponentInstance component, std::uint32_t flags);
OSErr KMRemoveMessageHandler(KMMessageHandlerRef handler);

// ---- For developers; kinemo/messages.h says how they print. `context` is 0.

OSErr _KMPrintObjectTree(KMObjectToken object, Word context, ComponentMessageOutputProc output);
OSErr _KMPrintMessage(ComponentMessage message, Word context, ComponentMessageOutputProc output);

}  // extern "C"
