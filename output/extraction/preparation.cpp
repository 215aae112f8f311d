// The copy of the movie that is mixed, and what mixes it.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "editing/copy_as_it_is.h"
#include "foundation/log.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/sound_descriptions.h"
#include "kinemo/track_references.h"
#include "movie/activation.h"
#include "movie/in_use.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/track_sound.h"
#include "output/audio_context.h"
#include "output/audio_summary.h"
#include "output/channel_layouts.h"
#include "output/extraction/record.h"
#include "output/movie_sound.h"
#include "output/stream_formats.h"

namespace {

// Builds the private copy of the movie whose sound is mixed, together with the audio context that
// renders it and the converter that turns the mix into the client's format. prepare() guards the
// movie and calls make(), which runs the steps in order: context, clone, set-up of the clone,
// converter, measuring. Each step needs ones before it, and the first error stops the chain.
// undoPreparation() then takes everything apart, so that a later call can try again. Tracks are
// disabled and renumbered in the clone, not in the original.
constexpr OSErr noSuchTrack = -2067;

// --- The context, which renders on request

OSErr makeContext(MovieAudioExtraction extraction, KMAudioContext* context) {
  const AudioStreamBasicDescription& format = extraction->format;
  OSErr error = KMAudioOutputProcContextCreate(nullptr, &format.sampleRate, extraction->layoutOrNull(),
                                               framesPerPull, context);
  if (error != noErr) return error;
  constexpr AudioContextElement output{sizeof output, 10, 1, 0};
  extraction->supplier = {sizeof(AudioSupplier), 0, nullptr, {}};
  // The context does not play by itself; it hands out a procedure through which pull() fetches the
  // mix piece by piece.
  error = KMAudioContextSendMessage(*context, audioSettings, audioSupply, getsAudioValue, nullptr, &output,
                                    &extraction->supplier);
  // Success without a procedure is no use, since pull() calls it unchecked.
  if (error == noErr && !extraction->supplier.procedure) error = paramErr;
  if (error != noErr) {
    logTrouble("MakeAudioContextForPulling: failed to get AudioContext SupplierCallback");
    return error;
  }
  std::uint32_t quality = extraction->quality;
  constexpr std::uint32_t set = setsAudioValue | leavesStreamAlone;
  // A quality the context will not take is logged and passed over: the sound still comes out.
  const OSErr ofQuality =
      KMAudioContextSendMessage(*context, audioSettings, audioQuality, set, nullptr, nullptr, &quality);
  if (ofQuality != noErr)
    logTrouble("SetMovieAudioRenderQuality: failed: err %ld", static_cast<long>(ofQuality));
  std::uint8_t isSynchronous = 1;
  KMAudioContextSendMessage(*context, audioSettings, 'sync', set, nullptr, nullptr, &isSynchronous);
  return noErr;
}

// --- The copy

OSErr makeClone(MovieAudioExtraction extraction, Movie movie, KMAudioContext context) {
  // The copy has no visual context, as only its sound is wanted. It starts inactive, so that
  // setUpClone() can change its tracks before they are put to work.
  KMVisualContext noPictures = nullptr;
  bool isActive = false, keepsPitch = (*movie)->sound.pitchControl;
  return copyAsItIs(movie,
                    {{'ctxt', 'visu', sizeof noPictures, &noPictures, 0},
                     {'ctxt', 'audi', sizeof context, &context, 0},
                     {'mprp', 'actv', 1, &isActive, 0},
                     {'audi', 'aucp', 1, &keepsPitch, 0}},
                    &extraction->clone);
}

// How long codecs of a format need before what they make is right, in seconds.
double primingTime(OSType format, double trackRate) {
  // These formats need more at low rates: 'QDM2' gets 0.15 seconds at 22050 Hz but 0.1 from 44100
  // Hz on.
  constexpr struct {
    OSType format;
    double below44100, otherwise;
  } some[] = {{'HLD6', 0.004, 0}, {'QDM2', 0.15, 0.1}, {'Qclp', 0.4, 0.025}};
  constexpr OSType atOnce[] = {
      '.mp1', '.mp2', '.mp3',     'HLD3',     'QDMC',     'Qclq',     'aac ', 'alaw', 'agsm', 'vlac', 'ac-3',
      'cac3', 'apvs', 'cdx2',     'cdx4',     'celp',     'midi',     'flac', 'dvca', 'dvi ', 'ima4', 'hvxc',
      'lpc ', 'lpcm', 0x6D730002, 0x6D730011, 0x6D730031, 0x6D730055, 'twvq', 'time', 'ulaw', 'vdva'};
  for (const auto& each : some) {
    if (each.format == format) return trackRate < 44100 ? each.below44100 : each.otherwise;
  }
  // A format in neither list gets a quarter of a second. Too long a run-up costs only time, while
  // too short a one lets wrong samples through.
  return std::find(std::begin(atOnce), std::end(atOnce), format) != std::end(atOnce) ? 0 : 0.25;
}

bool readFormat(Track track, AudioStreamBasicDescription* format) {
  return KMGetTrackProperty_priv(track, 'audi', soundFormat, sizeof *format, format, nullptr) == noErr;
}

// Gives each channel of the track a number of its own among those of all tracks.
OSErr numberChannels(Track track, std::uint32_t* next) {
  AudioStreamBasicDescription format{};
  std::vector<std::uint8_t> layout;
  // The layout has to be built before the counter moves on. A stereo track gets 0 and 1, and a
  // mono track after it gets 2.
  const auto number = [&] {
    layout = discreteLayout(format.channelsPerFrame, *next);
    *next += format.channelsPerFrame;
    return static_cast<std::uint32_t>(layout.size());
  };
  // Other media take the layout as a track property, whereas sound media get it written into their
  // first sample description.
  if (mediaTypeOf(track) != 'soun') {
    if (!readFormat(track, &format)) return paramErr;
    const std::uint32_t size = number();
    return KMSetTrackProperty_priv(track, 'audi', soundLayout, size, layout.data());
  }
  OwnedHandle owned(NewHandle(0));
  const Handle handle = owned;
  ComponentInstance const handler = GetTrackMediaComponent_priv(track);
  OSErr error = static_cast<OSErr>(MediaGetSampleDescription(handler, 1, handle));
  auto* const description = reinterpret_cast<SoundDescriptionHandle>(handle);
  if (error == noErr)
    error = KMSoundDescriptionGetProperty(description, 'sdes', 'asbd', sizeof format, &format, nullptr);
  if (error != noErr) return error;
  const std::uint32_t size = number();
  error = KMSoundDescriptionSetProperty(description, 'sdes', 'clay', size, layout.data());
  return error == noErr ? static_cast<OSErr>(MediaSetSampleDescription(handler, 1, handle)) : error;
}

// Only what is heard stays enabled; tweens stay for now.
void disableOthers(MovieAudioExtraction extraction) {
  std::uint32_t nextChannel = 0;
  for (std::int32_t i = 0; i < (*extraction->clone)->trackCount; ++i) {
    const Track track = (*extraction->clone)->tracks[i];
    if (!GetTrackEnabled_priv(track)) continue;
    // With one track chosen, every other track goes, tweens included. Otherwise tweens are left to
    // disableUnusedTweens().
    const bool isOther = extraction->clonedTrack && track != extraction->clonedTrack;
    if (!isExtracted(track, extraction->clonedTrack)) {
      if (isOther || mediaTypeOf(track) != 'twen') SetTrackEnabled_priv(track, false);
      continue;
    }
    // A track whose channels cannot be numbered is left out, and the others are still extracted.
    if (extraction->isDiscrete && numberChannels(track, &nextChannel) != noErr) {
      SetTrackEnabled_priv(track, false);
      continue;
    }
    AudioStreamBasicDescription format{};
    if (!readFormat(track, &format)) continue;
    // Counted at the output rate, because discarding happens after mixing: 0.4 seconds at 44100 Hz
    // make 17640 frames. The track that needs most decides for all.
    const double frames =
        std::ceil(extraction->format.sampleRate * primingTime(format.format, format.sampleRate));
    extraction->primingFrames = std::max(extraction->primingFrames, static_cast<std::int64_t>(frames));
  }
}

// Of the tweens, those stay that change the sound of a track.
void disableUnusedTweens(MovieAudioExtraction extraction) {
  const MovieType& clone = **extraction->clone;
  for (std::int32_t i = 0; i < clone.trackCount; ++i) {
    const Track tween = clone.tracks[i];
    if (!GetTrackEnabled_priv(tween) || mediaTypeOf(tween) != 'twen') continue;
    // A tween is used when a track that can be extracted names it in an 'ssrc' reference. Indexes
    // of references start at 1, hence the countdown to 1.
    const bool isUsed = std::any_of(clone.tracks, clone.tracks + clone.trackCount, [&](Track track) {
      if (track == tween || !isExtractable(track)) return false;
      for (std::int32_t index = GetTrackReferenceCount(track, 'ssrc'); index > 0; --index) {
        if (GetTrackReference(track, 'ssrc', index) == tween) return true;
      }
      return false;
    });
    if (isUsed) {
      // Makes pull() move the clone's time along with the rendering, which it otherwise saves
      // itself.
      extraction->followsTweens = true;
    } else {
      SetTrackEnabled_priv(tween, false);
    }
  }
}

// The client can have given a track other loudspeakers.
OSErr copyLayouts(Movie movie, Movie clone) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    // Tracks are paired by ID, and only a readable layout that differs from the copy's is set.
    const Track track = (*movie)->tracks[i], other = GetMovieTrack_priv(clone, (*track)->trackID);
    const std::vector<std::uint8_t> layout = other ? readLayout(track) : std::vector<std::uint8_t>{};
    if (layout.empty() || layout == readLayout(other)) continue;
    const OSErr error = KMSetTrackProperty_priv(other, 'audi', soundLayout,
                                                static_cast<std::uint32_t>(layout.size()), layout.data());
    if (error != noErr) return error;
  }
  return noErr;
}

void findClonedTrack(MovieAudioExtraction extraction, const MovieType& movie) {
  extraction->clonedTrack = extraction->track;
  const MovieType& clone = **extraction->clone;
  // Pairs tracks by their place in the list, so it relies on the copy having them in the same
  // order. With no track chosen, clonedTrack stays null.
  for (std::int32_t i = 0; i < movie.trackCount && i < clone.trackCount; ++i) {
    if (movie.tracks[i] == extraction->track) extraction->clonedTrack = clone.tracks[i];
  }
}

// A track that got no context, for want of memory, would be silent.
OSErr readThereAndThen(Movie clone) {
  // Makes the tracks wait for their data; pull() counts on it when it treats late sound as an
  // error.
  const std::uint8_t isSynchronous = 1;
  for (std::int32_t i = 0; i < (*clone)->trackCount; ++i) {
    const Track track = (*clone)->tracks[i];
    if (!GetTrackEnabled_priv(track) || !trackWantsAudioContext(track)) continue;
    if (!(*track)->sound.hasSubContext) return memFullErr;
    dropError("plug-ins need not know it", KMSetTrackProperty_priv(track, 'audi', soundIsSynchronous,
                                                                   sizeof isSynchronous, &isSynchronous));
  }
  return noErr;
}

// The extraction itself tells the client when an insert is over, since a first try may fail.
OSErr registerInserts(MovieAudioExtraction extraction) {
  for (const auto& each : extraction->inserts) {
    AudioInsert record = each->record;
    record.finalize = nullptr;
    OSErr error = noErr;
    if (each->trackID == 0) {
      error = KMAudioContextRegisterInsert(extraction->context, sizeof record, &record);
    } else {
      const Track track = GetMovieTrack_priv(extraction->clone, each->trackID);
      error =
          track ? KMSetTrackProperty_priv(track, 'audi', soundInsert, sizeof record, &record) : noSuchTrack;
    }
    if (error == noErr) continue;
    logTrouble("Audio Extraction: failed to register client Audio Context Insert");
    return error;
  }
  return noErr;
}

OSErr setUpClone(MovieAudioExtraction extraction, Movie movie) {
  const Movie clone = extraction->clone;
  const DeferredAudioSummary deferred(clone);
  if (!extraction->isDiscrete) {
    if (const OSErr error = copyLayouts(movie, clone)) return error;
  }
  SetMovieRate_priv(clone, 0);
  // The order counts from here on: disableOthers() needs clonedTrack, the tweens are judged once
  // the other tracks are settled, and the clone becomes active only when what should be silent is
  // off.
  findClonedTrack(extraction, **movie);
  // Zeroed because disableOthers() and measure() only raise it, and an earlier try may have left a
  // value.
  extraction->primingFrames = 0;
  disableOthers(extraction);
  extraction->followsTweens = false;
  disableUnusedTweens(extraction);
  SetMovieActive_priv(clone, true);
  SetMovieVolume_priv(clone, 0x100);
  const OSErr error = readThereAndThen(clone);
  // The extraction keeps its own reference, as the ones in make() end with that function.
  extraction->context = Owned<KMAudioContext>::retained((*clone)->audioContext);
  if (error != noErr) return error;
  return extraction->context.get() ? registerInserts(extraction) : OSErr{paramErr};
}

OSErr makeConverter(MovieAudioExtraction extraction) {
  AudioStreamBasicDescription mixed{};
  const AudioStreamBasicDescription& format = extraction->format;
  // The mix has the client's rate and channel count, so the converter changes only how samples are
  // stored. The canonical form has to match the one float buffer per channel that pull() supplies.
  StreamBasicDescriptionSetCanonical(&mixed, format.sampleRate, format.channelsPerFrame);
  AudioConverter* converter = nullptr;
  const std::int32_t status = AudioConverterNew(&mixed, &format, &converter);
  extraction->converter.reset(converter);
  if (status == 0) return noErr;
  logTrouble("Failed to create extraction AudioConverter err= %lx", static_cast<long>(status));
  const auto error = static_cast<OSErr>(SonivarErrToHaldenErr(status));
  logTrouble("InitializeAudioExtraction err %ld creating AudioConverter", static_cast<long>(error));
  return error;
}

OSErr make(MovieAudioExtraction extraction, Movie movie) {
  Owned<KMAudioContext> root, ofMovie;
  OSErr error = makeContext(extraction, root.out());
  if (error == noErr) error = KMAudioContextCreateMovieSubContext(nullptr, root, ofMovie.out());
  if (error == noErr) error = makeClone(extraction, movie, ofMovie);
  if (error == noErr) error = setUpClone(extraction, movie);
  if (error == noErr) error = PrivateUpdateMovieAudioSummaryInfo(extraction->clone);
  if (error == noErr) error = makeConverter(extraction);
  if (error != noErr) return error;
  // measure() only raises this as well; primingFrames keeps what disableOthers() found.
  extraction->totalFrames = 0;
  measure(extraction, extraction->clone, extraction->clonedTrack);
  extraction->mixed.assign(extraction->format.channelsPerFrame, std::vector<float>(framesPerPull));
  KMAudioContextStart(extraction->context, nullptr, 0, 0x55);
  return noErr;
}

}  // namespace

OSErr prepare(MovieAudioExtraction extraction) {
  // The client can set format and layout one after the other, so they are compared only now. A
  // six-channel format with a stereo layout stops here.
  if (GetAudioChannelCountFromLayout(extraction->layoutOrNull()) != extraction->format.channelsPerFrame)
    return notPossibleNow;
  // The copy gets its time, and callbacks that are due run then: they may end the extraction or the movie.
  const Movie movie = extraction->movie;
  // Marks the movie as in use for as long as the preparation runs; a refusal is passed on as
  // invalidMovie.
  const MovieInUse inUse(movie);
  if (inUse.isRefused()) return invalidMovie;
  const OSErr error = make(extraction, movie);
  if (error != noErr) undoPreparation(extraction);
  // Once this is set, inform() withdraws write access from everything but the start time.
  extraction->isReady = error == noErr;
  return error;
}

void undoPreparation(MovieAudioExtraction extraction) {
  extraction->supplier = {};
  // The member is emptied before the clone is disposed of, so code that runs meanwhile does not
  // find a movie that is going away. The inserts stay in the record for the next try.
  if (Movie const clone = std::exchange(extraction->clone, nullptr)) DisposeMovie_priv(clone);
  extraction->clonedTrack = nullptr;
  extraction->context.reset();
  extraction->converter.reset();
  extraction->isReady = extraction->followsTweens = false;
}
