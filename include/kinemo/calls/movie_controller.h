// Movie controllers ('play'): the playback interface of a movie.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    2, MCSetMovie,                          Word, Word, Point)        // movie, window, where
KINEMO_CALL(    3, MCRemoveAMovie,                      Word)
KINEMO_CALL(    4, MCCountMovies)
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
KINEMO_CALL(   18, MCGetControllerBoundsRgn)
KINEMO_CALL(   19, MCGetWindowRgn,                      Word)
KINEMO_CALL(   20, MCMovieChanged,                      Word)                     // movie
KINEMO_CALL(   21, MCSetDuration,                       Word)
KINEMO_CALL(   22, MCGetCurrentTime,                    Word)
KINEMO_CALL(   23, MCNewAttachedController,             Word, Word, Word)
KINEMO_CALL(   24, MCDraw,                              Word)                     // window
KINEMO_CALL(   25, MCActivate,                          Word, bool)               // window, active
KINEMO_CALL(   26, MCIdle)
KINEMO_CALL(   27, MCKey,                               std::uint8_t, Word)       // character, modifiers
KINEMO_CALL(   28, MCClick,                             Word, Point, Word, Word)  // window, where, when (ticks), modifiers
KINEMO_CALL(   29, MCEnableEditing,                     bool)                     // enabled
KINEMO_CALL(   30, MCIsEditingEnabled)                                            // answers whether
KINEMO_CALL(   31, MCCopy)                                                        // answers a new movie
KINEMO_CALL(   32, MCCut)                                                         // answers a new movie
KINEMO_CALL(   33, MCPaste,                             Word)                     // movie, NULL for the clipboard
KINEMO_CALL(   34, MCClear)
KINEMO_CALL(   35, MCUndo)
KINEMO_CALL(   36, MCPositionController,                Word, Word, Word)         // *place of the movie, *place of the controller, flags
KINEMO_CALL(   37, MCGetControllerInfo,                 Word)                     // &flags
KINEMO_CALL(   38, MCNewControllerFromFile,             std::int16_t, std::int16_t, Word, Word)
KINEMO_CALL(   39, MCSetBadgePict,                      Word)
KINEMO_CALL(   40, MCSetClip,                           Word, Word)               // region of the movie, region of the controller
KINEMO_CALL(   41, MCGetClip,                           Word, Word)
KINEMO_CALL(   42, MCDrawBadge,                         Word, Word)
KINEMO_CALL(   43, MCSetUpEditMenu,                     Word, Word)
KINEMO_CALL(   44, MCGetMenuString,                     Word, std::int16_t, Word)
KINEMO_CALL(   45, MCSetActionFilterWithRefCon,         Word, Word)               // filter, refCon
KINEMO_CALL(   46, MCPtInController,                    Word, Word)
KINEMO_CALL(   47, MCInvalidate,                        Word, Word)
KINEMO_CALL(   48, MCAdjustCursor,                      Word, Word, Word)
KINEMO_CALL(   49, MCGetInterfaceElement,               Word, Word)
KINEMO_CALL(   50, MCGetDoActionsProc,                  Word, Word)
KINEMO_CALL(   51, MCAddMovieSegment,                   Word, bool)
KINEMO_CALL(   52, MCTrimMovieSegment)
KINEMO_CALL(   53, MCSetIdleManager,                    Word)                     // idle manager
KINEMO_CALL(   54, MCSetControllerCapabilities,         Word, Word)
KINEMO_CALL(   55, MCSetControllerNeedsDisplayCallback, Word, Word)               // procedure, reference constant
KINEMO_CALL(   56, MCDrawControllerWithPVContext,       Word, Word)               // *rectangle, drawing context
KINEMO_CALL(   57, MCHandleEvent,                       Word, Word, Word)         // kind, event, flags
KINEMO_CALL(   58, MCSetViewTranslationCallback,        Word, Word)               // procedure, reference constant
KINEMO_CALL(   59, MCTranslatePointInView,              Word, Word, Word)
KINEMO_CALL(   60, MCSetMouseStateCallback,             Word, Word)
