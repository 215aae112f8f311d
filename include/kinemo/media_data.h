// The data of a media: where it lies, what reads and writes it, and how its samples lie together.
//
// A media has data references (kinemo/data_references.h), which count from 1; a sample description says which
// one holds its samples. Calls that answer an error record it as well; those that answer a number answer 0
// after an error. Where a call answers several things, every address may be NULL unless said otherwise.
#pragma once

#include "host/components.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

enum DataRefAttributes : std::uint32_t {
  dataRefIsSelfReference = 0x1,  // the file that the movie was opened from
  dataRefWasNotResolved = 0x2,   // its data was not found
};

extern "C" {

// --- Data references. The caller disposes of a handle that it gets; the media copies what it is given.

OSErr GetMediaDataRefCount(Media media, std::int16_t* count);
OSErr GetMediaDataRef(Media media, std::int16_t index, Handle* dataRef, OSType* type,
                      std::uint32_t* attributes);
// One that the media has already is not added again; its index is answered.
OSErr AddMediaDataRef(Media media, std::int16_t* index, Handle dataRef, OSType type);
// A track that was disabled because its data was not found can be enabled again after this.
OSErr SetMediaDataRef(Media media, std::int16_t index, Handle dataRef, OSType type);
OSErr SetMediaDataRefAttributes(Media media, std::int16_t index, std::uint32_t attributes);
// Where samples go whose description names no data reference. 0 and -1 stand for the first; noSuchDataRef for
// one that there is not.
OSErr SetMediaDefaultDataRefIndex(Media media, std::int16_t index);

// --- Adding data: only in between does the media take samples with their data, which goes to its data
// reference. noMovieFound, from BeginMediaEdits or from the call that adds the first sample, where that would be written
// into a file of another format: the WAVE file that the movie was made of, or data that a program has begun with bytes
// of its own, which it can only refer to (AddMediaSampleReference). The same for what only a stored film has named, when that
// is another film, or a file that no program had named when it saved the film, whatever that plays from it: whoever made the
// film could mean any file of the user. So in a copy of a project a data file that is still empty takes nothing until the
// program names it again (SetMediaDataRef). What comes from another open movie keeps its data reference, also in a new movie
// (InsertMovieSegment): samples that are added to such a media would go into that other movie's file. Put yours into a
// track of their own (NewTrackMedia), or let SetMediaDefaultDataRefIndex choose another data reference.
// While samples come into a film's own file, the disk keeps room for the film behind them: what was recorded until
// dskFulErr is saved by the next call. Some disks and folders on servers cannot keep any, and no disk helps when the power
// fails. So save every now and then while you record.

OSErr BeginMediaEdits(Media media);
OSErr EndMediaEdits(Media media);

// --- Data handlers, one for each data reference. They belong to the media.

ComponentInstance GetMediaDataHandler(Media media, std::int16_t index);
// Lets a component of type 'dhlr' serve the data reference. unsuitableComponent for a component of another
// type, handlerNotOpened for one that does not open.
OSErr SetMediaDataHandler(Media media, std::int16_t index, Component component);
OSErr GetMediaDataHandlerDescription(Media media, std::int16_t index, OSType* type, Str255 name,
                                     OSType* manufacturer);

// --- How many bytes the samples under a range of display times have. badDuration for a range that is longer
// than the media, noSampleAtTime for one that begins before 0.

// A size beyond 31 bits answers the largest number.
std::int32_t GetMediaDataSize(Media media, TimeValue start, TimeValue duration);
OSErr GetMediaDataSize64(Media media, TimeValue start, TimeValue duration, std::int64_t* size);
OSErr GetMediaDataSizeTime64(Media media, TimeValue64 start, TimeValue64 duration, std::int64_t* size);
// Of a run of samples. `flag` receives false, and the last two the run.
OSErr KMGetMediaSampleSizes(Media media, std::int64_t firstSample, std::int64_t sampleCount,
                            std::int64_t* totalSize, bool* flag, std::int64_t* firstSampleOut,
                            std::int64_t* sampleCountOut);

// --- Chunks: samples of one description whose data lie back to back. They count from 1.

std::int32_t KMGetMediaChunkCount(Media media);
OSErr KMSampleNumToChunkNum(Media media, std::int64_t sampleNum, std::int64_t* chunkNum,
                            std::int64_t* firstSampleInChunk, std::int64_t* samplesInChunk);
OSErr KMGetMediaChunkInfo(Media media, std::int64_t chunkNum, std::int64_t* firstSample,
                          std::int64_t* sampleCount, std::int32_t* descriptionIndex, std::int64_t* dataOffset,
                          std::int64_t* dataSize);
// The last two arguments are 0.
OSErr KMGetMediaChunkDataHandler(Media media, std::int64_t chunkNum, ComponentInstance* dataHandler, Word,
                                 Word);

// How large chunks may become.
OSErr SetMediaPreferredChunkSize(Media media, std::int32_t size);
OSErr GetMediaPreferredChunkSize(Media media, std::int32_t* size);

}  // extern "C"
