// Puts samples into a media: those of another one, and some that are made here.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "editing/overlapping_samples.h"
#include "host/component_call.h"
#include "host/memory.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/sample_table.h"
#include "kinemo/types.h"

class SampleWriter {
 public:
  // The destination refers to the data of the source, or gets a copy of the data in its own storage.
  enum Mode { byReference, withData };
  SampleWriter(Media from, Media to, Mode mode) : from_(from), to_(to), mode_(mode) {}
  // For a file of its own. The client of this movie hears of it. With a place it copies no data, but finds out where
  // that would lie if it were written from there on, and moves the place on.
  SampleWriter(Media from, Media to, Movie client, std::int64_t* place)
      : from_(from), to_(to), mode_(withData), place_(place), client_(client) {}
  // Nobody hears of it: it is only a step of something else.
  void beQuiet() { client_ = nullptr; }

  // Lets each frame have the parameter sets of its encoder, where the source has several.
  void tellEncoders();
  // What comes in front of a frame of the source then; empty where it has that already.
  std::string setsForFrames(ImageDescriptionHandle description) const;

  // Samples of the source from a number on, in its own times, so many at most. The first one is decoded at `time`. The
  // description may be NULL.
  [[nodiscard]] OSErr getSamples(std::int32_t first, std::int32_t most, Handle description, TimeValue64* time,
                                 KMSampleTable* table) const;
  // Lets the description say where the samples' data is in the destination.
  [[nodiscard]] OSErr chooseDataRef(SampleDescriptionHandle description);
  // Copies the data of these samples, which say then where it is. `fromIndex` is the source's data reference.
  [[nodiscard]] OSErr copyData(std::int16_t fromIndex, SampleDescriptionHandle description,
                               KMSampleTable table);
  // Data that the source does not have.
  [[nodiscard]] OSErr addBytes(const std::string& bytes, std::int16_t index, std::int64_t* place);
  // Puts the samples behind all others, and answers when the first one is decoded.
  [[nodiscard]] OSErr addTable(SampleDescriptionHandle description, KMSampleTable table, TimeValue64* time);

 protected:
  [[nodiscard]] OSErr report(std::int64_t amount) const;

  Media from_, to_;
  Mode mode_;

 private:
  // Puts so many bytes of the source into the destination. Those that come again too often lie there once: a pause of an
  // hour is one second again and again.
  [[nodiscard]] OSErr putBytes(std::int16_t fromIndex, ComponentInstance from, ComponentInstance to,
                               std::int64_t offset, std::uint32_t size, std::int64_t* newOffset);
  // Whether the destination has some of these bytes, and lacks others.
  bool hasPartOf(std::int16_t fromIndex, std::int64_t offset, std::int64_t size) const;
  [[nodiscard]] OSErr writeBytes(ComponentInstance from, ComponentInstance to, std::int64_t offset,
                                 std::int64_t size, std::int64_t* newOffset);
  bool isCutOffBefore(const KMSampleTableEntry& entry, ComponentInstance data, std::int16_t index) const;
  [[nodiscard]] OSErr copyFrames(std::int16_t fromIndex, ImageDescriptionHandle description,
                                 const std::string& sets, KMSampleTable table);
  [[nodiscard]] OSErr openData(std::int16_t fromIndex, std::int16_t toIndex, ComponentInstance* from,
                               ComponentInstance* to) const;
  [[nodiscard]] OSErr copyBytes(ComponentInstance from, ComponentInstance to, std::int64_t offset,
                                std::int64_t size, std::int64_t* newOffset);
  [[nodiscard]] static OSErr append(ComponentInstance to, Handle bytes, std::uint32_t size,
                                    std::int64_t* offset);

  SampleDescriptionHandle sharedDescription(SampleDescriptionHandle description);
  OwnedHandle largestLike(ImageDescriptionHandle image) const;

  std::int64_t* place_ = nullptr;
  std::optional<Movie> client_;  // who hears of the progress, if that is told
  struct Copy {
    std::int64_t size, offset;  // in the destination
  };
  std::map<std::pair<std::int16_t, std::int64_t>, Copy>
      copies_;                        // by data reference and offset in the source
  std::optional<SharedData> shared_;  // looked for when samples seem to overlap
  std::map<std::tuple<std::int16_t, std::int64_t, std::uint32_t>, std::int64_t>
      frames_;  // where those with parameter sets are, if they come too often to be copied each time
  std::int64_t newBytes_ = 0, repeatedBytes_ = 0;  // what was copied for the first time, and again
  std::map<std::int16_t, std::int16_t> dataRefs_;  // of the source, and which they are in the destination
  OwnedHandle buffer_;
  std::vector<OwnedHandle> descriptions_;  // of frames that have their parameter sets
  bool hasAdded_ = false, hasSeveralEncoders_ = false, hasSeveralOrders_ = false, sharesFrames_ = false;
};
