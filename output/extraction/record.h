// An extraction, and the steps of its work.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "host/kept.h"
#include "host/mirel/owned.h"
#include "host/sound_codecs.h"
#include "kinemo/audio_engine.h"
#include "output/audio_extraction.h"

// The client's processing of the mix, or of one track. The extraction tells the client when it is over.
struct ExtractionInsert {
  ExtractionInsert(std::int32_t trackID, const AudioInsert& record);
  ~ExtractionInsert();
  ExtractionInsert(const ExtractionInsert&) = delete;
  ExtractionInsert& operator=(const ExtractionInsert&) = delete;

  const std::int32_t trackID;  // 0: the mix
  AudioInsert record;
  std::vector<std::uint8_t> layouts[2];
};

struct ConverterEnd {
  void operator()(AudioConverter* converter) const { AudioConverterDispose(converter); }
};

// Its client may end it in an insert, that is while it is used.
struct MovieAudioExtractionRecord : KeptRecord {
  ~MovieAudioExtractionRecord();

  Movie movie = nullptr;  // NULL when it has gone first
  Track track = nullptr;  // the only one that is heard

  // --- What comes out
  AudioStreamBasicDescription format{};
  std::vector<std::uint8_t> layout;
  std::uint32_t sampleSize = 0, quality = 0x8000;
  bool isUsualFormat = true;  // the movie's own; changes with what is extracted
  bool isDiscrete = false;
  std::vector<std::unique_ptr<ExtractionInsert>> inserts;  // the last one registered comes first

  // --- Where it is. Frames are those of the format.
  TimeRecord start{};
  bool startIsPending = true;
  std::int64_t position = 0;   // of the next frame that comes out
  std::int64_t rendered = 0;   // of the next one that is mixed
  std::int64_t discarded = 0;  // how many are still thrown away before one comes out
  std::int64_t totalFrames = 0, primingFrames = 0;
  bool isComplete = false;
  bool isFilling = false, isEnded = false;

  // --- The movie that is mixed: a copy, which only this knows
  bool isReady = false;
  Movie clone = nullptr;
  Track clonedTrack = nullptr;
  bool followsTweens = false;  // the copy has to be served for each piece
  Owned<KMAudioContext> context;
  AudioSupplier supplier{};
  std::unique_ptr<AudioConverter, ConverterEnd> converter;
  std::vector<std::vector<float>> mixed;

  const AudioChannelLayout* layoutOrNull() const {
    return layout.empty() ? nullptr : reinterpret_cast<const AudioChannelLayout*>(layout.data());
  }
  ExtractionInsert* insertFor(std::int32_t trackID) const;
};

constexpr std::uint32_t framesPerPull = 512;

// NULL for one that was ended.
Kept<MovieAudioExtractionRecord> findExtraction(MovieAudioExtraction extraction);

// Whether the track can be had as samples.
bool isExtractable(Track track);
// Whether it is heard: the one track that the client wants, or all that are used when the movie plays.
bool isExtracted(Track track, Track onlyTrack);
// The layout of the track's channels; empty when it has none.
std::vector<std::uint8_t> readLayout(Track track);
// So many channels that are for no loudspeaker, numbered from the first one on.
std::vector<std::uint8_t> discreteLayout(std::uint32_t channels, std::uint32_t first);
// Takes over the format in which nothing of the movie is lost. After an error everything stays as it was.
[[nodiscard]] OSErr findUsualFormat(MovieAudioExtraction extraction);
// Works out how many frames there are, from the movie or its copy.
void measure(MovieAudioExtraction extraction, Movie movie, Track onlyTrack);

// Makes the copy and all that mixes it. What was made is undone after an error.
[[nodiscard]] OSErr prepare(MovieAudioExtraction extraction);
void undoPreparation(MovieAudioExtraction extraction);

// The start in frames of the format.
std::int64_t startInFrames(const MovieAudioExtractionRecord& extraction);
