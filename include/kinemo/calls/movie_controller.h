// Movie controllers ('play'): the playback interface of a movie.
//
// A movie asks for one by its user data 'ctyp', the subtype. NewMovieController needs MCSetMovie,
// MCSetControllerAttached, MCSetVisible and MCPositionController, in this order, and silently takes the standard
// controller in place of one without them. Movie views also need MCSetControllerPort, MCEnableEditing, MCSetClip,
// MCSetControllerNeedsDisplayCallback, MCSetViewTranslationCallback, and MCDoAction with controllerAddNotification.
//
// The standard controller holds one movie, which has the index 0. Points and rectangles are those of the movie's
// port. A region that a call answers or stores is new, and the caller's. "Whether" is 1 or 0. A controller that is
// closed, or cannot do it, answers an error in place of either: isAddress (host/component_call.h) tells references.
//
// It leaves alone what belongs to controllers of other kinds, and answers 0x80008002 ("no such operation") to:
// MCSetDuration, MCNewControllerFromFile, MCSetBadgePict, MCDrawBadge, MCGetInterfaceElement, MCGetDoActionsProc,
// MCSetControllerCapabilities, MCTranslatePointInView and MCSetMouseStateCallback.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    2, MCSetMovie,                          Word, Word, Point)        // movie, window, where
KINEMO_CALL(    3, MCRemoveAMovie,                      Word)                     // movie; paramErr for another one
KINEMO_CALL(    4, MCCountMovies)                                                 // answers 0 or 1
KINEMO_CALL(    5, MCGetIndMovie,                       std::int16_t)             // index from 0; answers the movie or NULL
KINEMO_CALL(    6, MCRemoveAllMovies)
KINEMO_CALL(    6, MCRemoveMovie)
KINEMO_CALL(    7, MCIsPlayerEvent,                     Word)                     // *event; answers whether it was the controller's
KINEMO_CALL(    8, MCSetActionFilter,                   Word)                     // filter
KINEMO_CALL(    9, MCDoAction,                          std::int16_t, Word)       // action, its parameter
KINEMO_CALL(   10, MCSetControllerAttached,             bool)                     // attached
KINEMO_CALL(   11, MCIsControllerAttached)
KINEMO_CALL(   12, MCSetControllerPort,                 Word)                     // port
KINEMO_CALL(   13, MCGetControllerPort)                                           // answers the port
KINEMO_CALL(   14, MCSetVisible,                        bool)                     // visible
KINEMO_CALL(   15, MCGetVisible)
KINEMO_CALL(   16, MCGetControllerBoundsRect,           Word)                     // &rectangle
KINEMO_CALL(   17, MCSetControllerBoundsRect,           Word)                     // *rectangle
KINEMO_CALL(   18, MCGetControllerBoundsRgn)                                      // answers the region of movie and bar
KINEMO_CALL(   19, MCGetWindowRgn,                      Word)                     // window; answers the region of movie and bar there
KINEMO_CALL(   20, MCMovieChanged,                      Word)                     // movie
KINEMO_CALL(   21, MCSetDuration,                       Word)
KINEMO_CALL(   22, MCGetCurrentTime,                    Word)                     // &time scale or NULL; answers the time
KINEMO_CALL(   23, MCNewAttachedController,             Word, Word, Point)        // movie, window, its corner; the bar hangs on the movie
KINEMO_CALL(   24, MCDraw,                              Word)                     // window
KINEMO_CALL(   25, MCActivate,                          Word, bool)               // window, active
KINEMO_CALL(   26, MCIdle)                                                    // an error: what should play next will never come, and the movie has stopped
KINEMO_CALL(   27, MCKey,                               std::uint8_t, Word)       // character, modifiers
KINEMO_CALL(   28, MCClick,                             Word, Point, Word, Word)  // window, where, when (ticks), modifiers
KINEMO_CALL(   29, MCEnableEditing,                     bool)                     // enabled
KINEMO_CALL(   30, MCIsEditingEnabled)                                            // answers whether
KINEMO_CALL(   31, MCCopy)                                                        // answers a new movie
KINEMO_CALL(   32, MCCut)                                                         // answers a new movie
KINEMO_CALL(   33, MCPaste,                             Word)                     // movie, NULL for the clipboard
KINEMO_CALL(   34, MCClear)
KINEMO_CALL(   35, MCUndo)
KINEMO_CALL(   36, MCPositionController,                Word, Word, Word)         // *place of the movie; *a bar, whose width counts where that has none; flags
KINEMO_CALL(   37, MCGetControllerInfo,                 Word)                     // &flags
KINEMO_CALL(   38, MCNewControllerFromFile,             std::int16_t, std::int16_t, Word, Word)
KINEMO_CALL(   39, MCSetBadgePict,                      Word)
KINEMO_CALL(   40, MCSetClip,                           Word, Word)               // region of the movie, region of the controller
KINEMO_CALL(   41, MCGetClip,                           Word, Word)               // &region of the movie, &region of the bar; NULL: no limit
KINEMO_CALL(   42, MCDrawBadge,                         Word, Word)
KINEMO_CALL(   43, MCSetUpEditMenu,                     Word, Word)               // modifiers, menu; enables the items of the commands below
KINEMO_CALL(   44, MCGetMenuString,                     Word, std::int16_t, Word) // modifiers, EditMenuItem, &Str255; answers whether it can be chosen
KINEMO_CALL(   45, MCSetActionFilterWithRefCon,         Word, Word)               // filter, refCon
KINEMO_CALL(   46, MCPtInController,                    Point, Word)              // point, &bool: it lies on the movie or the bar
KINEMO_CALL(   47, MCInvalidate,                        Word, Word)               // window, region or NULL for all; drawn with the next update
KINEMO_CALL(   48, MCAdjustCursor,                      Word, Point, Word)        // window, point, modifiers; answers whether it has set the arrow
KINEMO_CALL(   49, MCGetInterfaceElement,               Word, Word)
KINEMO_CALL(   50, MCGetDoActionsProc,                  Word, Word)
KINEMO_CALL(   51, MCAddMovieSegment,                   Word, bool)               // movie, as long as the selection; NULL for the clipboard; it lies beside what is there
KINEMO_CALL(   52, MCTrimMovieSegment)
KINEMO_CALL(   53, MCSetIdleManager,                    Word)                     // idle manager
KINEMO_CALL(   54, MCSetControllerCapabilities,         Word, Word)
KINEMO_CALL(   55, MCSetControllerNeedsDisplayCallback, Word, Word)               // procedure, reference constant
KINEMO_CALL(   56, MCDrawControllerWithPVContext,       Word, Word)               // *rectangle, drawing context
KINEMO_CALL(   57, MCHandleEvent,                       Word, Word, Word)         // kind, event, flags
KINEMO_CALL(   58, MCSetViewTranslationCallback,        Word, Word)               // procedure, reference constant
KINEMO_CALL(   59, MCTranslatePointInView,              Word, Word, Word)
KINEMO_CALL(   60, MCSetMouseStateCallback,             Word, Word)
