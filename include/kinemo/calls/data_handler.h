// Data handlers ('dhlr'): reading and writing the bytes behind a data reference.
//
// Sizes and offsets behind an address have 64 bits where the name of the call ends in 64 or Async, and else 32.
// Calls with a completion (a DataHCompletionUPP, see kinemo/callbacks.h) work at once when it is NULL; otherwise a
// later DataHTask finishes them and calls it.
//
// The same data is open several times at once: each media that lies there has an instance of its own, and so has
// whoever saves the movie. What one of them writes all others read at once, and what is appended goes behind all of it.
// An instance that only keeps what it has read or written itself loses films.
//
// Who only reads needs DataHCanUseDataRef, DataHSetDataRef, DataHOpenForRead, DataHScheduleData64 (or
// DataHScheduleData) and DataHGetFileSize64 (or DataHGetFileSize). The library also reads, and asks for the size,
// before DataHOpenForRead or without it. What is no movie, such as a sound, a text or a picture, is only recognised by
// the extension in DataHGetFileName or by DataHGetMIMEType. Where data can be on its way, DataHGetAvailableFileSize64
// says how much is there, and DataHGetFileSizeAsync how much there will be: dataStillArriving while that is not known,
// another error when no more will come. Calls without a completion wait for the data.
//
// Who also writes needs DataHGetDataRef, DataHCreateFile, DataHOpenForWrite, DataHCloseForWrite, DataHWrite64,
// DataHAppend64, DataHGetFileSize64 and DataHSetFileSize64, and DataHDeleteFile for clients that delete movies.
// Media data lies in atoms of type 'mdat': DataHAppend64 writes the head of one, with the size 0, before the first
// data, and again after DataHSetMovieUsageFlags with the flag 1, which says that a movie was written behind it.
//
// A movie that is there already is only replaced, by its flat copy for one, where the old one stays until the new one
// is whole. DataHUseTemporaryDataRef gives the instance a free place beside its own, which DataHGetDataRef then
// answers. The new movie is made there, and comes into its place by DataHExchangeFiles, if the 32 bits of the property
// 'volf' of class 'dhlr' have 0x20, or with 0x12 by DataHRenameFile and DataHDeleteFile. Instances that have the old one
// open go on reading that. A handler without these answers dupFNErr to the client.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, DataHInit,                            Word, Word, Word)
KINEMO_CALL(    2, DataHGetData,                         Word, Word, Word, Word)            // handle, offset in it, offset in the data, size
KINEMO_CALL(    3, DataHPutData,                         Word, Word, Word, Word)            // handle, offset in it, &offset in the data, size: appends
KINEMO_CALL(    4, DataHFlushData)
KINEMO_CALL(    5, DataHOpenForWrite)
KINEMO_CALL(    6, DataHCloseForWrite)
KINEMO_CALL(    7, DataHLoadIntoRam,                     Word)
KINEMO_CALL(    8, DataHOpenForRead)
KINEMO_CALL(    9, DataHCloseForRead)
KINEMO_CALL(   10, DataHSetDataRef,                      Word)                              // data reference; the handler copies it
KINEMO_CALL(   11, DataHGetDataRef,                      Word)                              // &data reference, a new handle
KINEMO_CALL(   12, DataHCompareDataRef,                  Word, Word)                        // data reference, &equal
KINEMO_CALL(   13, DataHTask)
KINEMO_CALL(   14, DataHScheduleData,                    Word, Word, Word, Word, Word, Word)  // destination, offset, size, reference constant, schedule record, completion; without the last two it waits
KINEMO_CALL(   15, DataHFinishData,                      Word, bool)
KINEMO_CALL(   16, DataHFlushCache)
KINEMO_CALL(   17, DataHResolveDataRef,                  Word, Word, bool)                  // data reference, &changed, do not interact
KINEMO_CALL(   18, DataHGetFileSize,                     Word)                              // &size
KINEMO_CALL(   19, DataHCanUseDataRef,                   Word, Word)                        // data reference, &what it can do: 1 read, 8 write, 0x40 write as a stream; the bits between are grades
KINEMO_CALL(   20, DataHGetVolumeList,                   Word)
KINEMO_CALL(   21, DataHWrite,                           Word, Word, Word, Word, Word)      // bytes, offset, size, completion, reference constant; without a completion it waits
KINEMO_CALL(   22, DataHPreextend,                       Word, Word)
KINEMO_CALL(   23, DataHSetFileSize,                     Word)                              // size
KINEMO_CALL(   24, DataHGetFreeSpace,                    Word)
KINEMO_CALL(   25, DataHCreateFile,                      Word, bool)                        // creator, replace an existing one
KINEMO_CALL(   26, DataHGetPreferredBlockSize,           Word)
KINEMO_CALL(   27, DataHGetDeviceIndex,                  Word)
KINEMO_CALL(   28, DataHIsStreamingDataHandler,          Word)
KINEMO_CALL(   29, DataHGetDataInBuffer,                 Word, Word)
KINEMO_CALL(   30, DataHGetScheduleAheadTime,            Word)
KINEMO_CALL(   31, DataHSetCacheSizeLimit,               Word)
KINEMO_CALL(   32, DataHGetCacheSizeLimit,               Word)
KINEMO_CALL(   33, DataHGetMovie,                        Word, Word)                        // &movie, &resource ID
KINEMO_CALL(   34, DataHAddMovie,                        Word, Word)
KINEMO_CALL(   35, DataHUpdateMovie,                     Word, std::int16_t)
KINEMO_CALL(   36, DataHDoesBuffer,                      Word, Word)
KINEMO_CALL(   37, DataHGetFileName,                     Word)                              // &name (Str255)
KINEMO_CALL(   38, DataHGetAvailableFileSize,            Word)                              // &bytes received so far
KINEMO_CALL(   39, DataHGetHaldenOSFileType,             Word)                              // &type
KINEMO_CALL(   40, DataHGetMIMEType,                     Word)                              // &type (Str255)
KINEMO_CALL(   41, DataHSetDataRefWithAnchor,            Word, Word, Word)                  // anchor, type, data reference relative to it
KINEMO_CALL(   42, DataHGetDataRefWithAnchor,            Word, Word, Word)
KINEMO_CALL(   43, DataHSetHaldenOSFileType,             Word)                              // type
KINEMO_CALL(   44, DataHSetTimeBase,                     Word)                              // time base
KINEMO_CALL(   45, DataHGetInfoFlags,                    Word)                              // &flags
KINEMO_CALL(   46, DataHScheduleData64,                  Word, Word, Word, Word, Word, Word)  // destination, *offset, size, reference constant, schedule record, completion
KINEMO_CALL(   47, DataHWrite64,                         Word, Word, Word, Word, Word)      // bytes, *offset, size, completion, reference constant
KINEMO_CALL(   48, DataHGetFileSize64,                   Word)                              // &size
KINEMO_CALL(   49, DataHPreextend64,                     Word, Word)
KINEMO_CALL(   50, DataHSetFileSize64,                   Word)                              // *size
KINEMO_CALL(   51, DataHGetFreeSpace64,                  Word)
KINEMO_CALL(   52, DataHAppend64,                        Word, Word, Word)                  // bytes, &offset, size
KINEMO_CALL(   53, DataHReadAsync,                       Word, Word, Word, Word, Word)      // destination, size, *offset, completion, reference constant
KINEMO_CALL(   54, DataHPollRead,                        Word, Word)
KINEMO_CALL(   55, DataHGetDataAvailability,             Word, Word, Word, Word)
KINEMO_CALL(   56, DataHGetLastModified,                 Word)
KINEMO_CALL(   57, DataHSetLastModified,                 Word)
KINEMO_CALL(   58, DataHGetFileSizeAsync,                Word, Word, Word)                  // &size, completion, reference constant
KINEMO_CALL(   59, DataHGetDataRefAsType,                Word, Word)                        // type, &data reference, a new handle
KINEMO_CALL(   60, DataHSetDataRefExtension,             Word, Word)
KINEMO_CALL(   61, DataHGetDataRefExtension,             Word, Word)
KINEMO_CALL(   62, DataHGetMovieWithFlags,               Word, Word, std::int16_t)          // &movie, &resource ID, flags
KINEMO_CALL(   63, DataHSetInfo,                         Word, Word)                        // what, value
KINEMO_CALL(   64, DataHGetFileTypeOrdering,             Word)                              // &handle with the keys 'ftyp', 'fext', 'mime' in their order, each an OSType
KINEMO_CALL(   65, DataHCreateFileWithFlags,             Word, bool, Word)                  // creator, replace an existing one, flags
KINEMO_CALL(   66, DataHGetMIMETypeAsync,                Word, Word, Word)                  // &type, completion, reference constant
KINEMO_CALL(   67, DataHGetInfo,                         Word, Word)
KINEMO_CALL(   68, DataHSetIdleManager,                  Word)                              // idle manager
KINEMO_CALL(   69, DataHDeleteFile)
KINEMO_CALL(   70, DataHSetMovieUsageFlags,              Word)                              // flags
KINEMO_CALL(   71, DataHUseTemporaryDataRef,             Word)                              // flags
KINEMO_CALL(   72, DataHGetTemporaryDataRefCapabilities, Word)
KINEMO_CALL(   73, DataHRenameFile,                      Word)                              // data reference
KINEMO_CALL(   74, DataHExchangeFiles,                   Word)                              // data reference of the other file
KINEMO_CALL(   75, DataHMoveFile,                        Word)
KINEMO_CALL(   76, DataHGetFileNameMRString,             Word)                              // &name, a new string
KINEMO_CALL(   77, DataHGetBufferSpecs,                  Word)
KINEMO_CALL(   78, DataHGetAvailableFileSize64,          Word)                              // &bytes received so far
KINEMO_CALL(   79, DataHGetDataAvailability64,           Word, Word, Word, Word)            // *offset, size, &offset of what is still on its way, &its size
KINEMO_CALL(   80, DataHPreallocate,                     Word, Word, Word)
KINEMO_CALL(   81, DataHPreallocate64,                   Word, Word, Word)
KINEMO_CALL(  259, DataHPlaybackHints,                   Word, Word, Word, Word)
KINEMO_CALL(  269, DataHGetChapterList,                  Word, Word)
KINEMO_CALL(  270, DataHPlaybackHints64,                 Word, Word, Word, Word)
KINEMO_CALL(  271, DataHPlaybackTimeHints,               Word, Word, Word, Word)
KINEMO_CALL(  272, DataHGetDataRate,                     Word, Word)                        // flags, &bytes per second
KINEMO_CALL(  273, DataHSetTimeHints,                    Word, Word, Word, Word, Word)      // flags, priority, time scale, shortest time, longest time
KINEMO_CALL(  512, DataHSetRate,                         Word, Word)
KINEMO_CALL(  513, DataHSeek,                            Word)
KINEMO_CALL(  514, DataHFrameAdvanceMovie)
KINEMO_CALL(  515, DataHFrameRewindMovie)

// ---- Data handlers for URLs
KINEMO_CALL(  768, InetDataHGetHTTPResponseHeaders, Word)
KINEMO_CALL(  769, InetDataHSetHTTPRequestHeaders,  Word)
