/*
 * Measures how loud a movie sounds, as average and peak levels and as levels per frequency band.
 * Where the movie has an audio context, volume is read from the context's meters and the bands
 * come from an analyzer built on the context; where it has none, both go through a track picked by
 * findTrackToMeter. What is switched on is kept in the movie's sound.metering, so a setter has to
 * succeed before the levels can be read. Volume may be measured for two kinds at once, but the
 * bands for one kind at a time.
 */
#include "output/metering.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/properties.h"
#include "kinemo/tracks.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/valid.h"
#include "output/audio_analyzer.h"
#include "output/audio_context.h"
#include "output/expanded_layout.h"

namespace {

constexpr OSErr unknownKind = -4;
// Stands in for levels while the movie is stopped, and after a read that failed.
constexpr float silence = -200;  // decibels

// --- Volume

struct VolumeKind {
  // Each kind has a bit of its own, so one byte can hold both: 1 | 2 = 3.
  std::uint8_t flag;      // in MovieSound::metering.volumeKinds; 0: there is no such kind
  std::uint32_t element;  // of the audio context
};
// 'dcly' gives flag 1 and element 0, 'clay' gives flag 2 and element 1. Callers have to test the
// flag before they use the element, because an unknown kind also has element 0.
VolumeKind volumeKind(OSType kind) {
  if (kind == 'dcly') return {1, 0};
  return kind == 'clay' ? VolumeKind{2, 1} : VolumeKind{0, 0};
}

// The element picks the meter of one kind. No size goes along with data, so T has to be just what
// the message deals in: a bool for the switch, AudioVolumeLevels for the readings.
template <typename T>
OSErr sendToMeter(Movie movie, VolumeKind kind, OSType messageClass, OSType message, std::uint32_t flags,
                  T* data) {
  const AudioContextElement meter{sizeof meter, 5, kind.element, 0};
  return KMAudioContextSendMessage((*movie)->audioContext, messageClass, message, flags, nullptr, &meter,
                                   data);
}

OSErr setTrackMetering(Track track, bool isEnabled) {
  return KMSetTrackProperty_priv(track, 'audi', soundIsMetered, sizeof isEnabled, &isEnabled);
}

// The caller sets count before the call; it says how many levels there is room for. Either pointer
// of a pair may be null, which is why null is passed over here.
void fillWithSilence(AudioVolumeLevels* levels) {
  if (levels) std::fill_n(levels->levels, levels->count, silence);
}

// Levels that nobody asked for count as read, so a caller may want the averages or the peaks
// alone.
OSErr readTrack(Track track, OSType property, AudioVolumeLevels* levels) {
  if (!levels) return noErr;
  // The sum is made in 64 bits, so a huge count cannot wrap round to a small size and slip past
  // the limit below. With a count and levels of four bytes each, two channels take 4 + 2 * 4 = 12
  // bytes.
  const std::uint64_t size = sizeof levels->count + std::uint64_t{levels->count} * sizeof levels->levels[0];
  return size > INT32_MAX ? paramErr
                          : KMGetTrackProperty_priv(track, 'audi', property, static_cast<std::uint32_t>(size),
                                                    levels, nullptr);
}

// Both kinds share the switch of the track.
OSErr switchTrack(Movie movie, Track track, std::uint8_t oldKinds, std::uint8_t newKinds) {
  auto& metering = (*movie)->sound.metering;
  // The track is told only when the first kind comes or the last one goes: 0 to 1 switches it on,
  // 1 to 3 changes nothing, 2 to 0 switches it off.
  if ((oldKinds != 0) == (newKinds != 0)) return noErr;
  const OSErr error = setTrackMetering(track, newKinds != 0);
  // A track that refused is not remembered, so volumeTrack keeps its earlier value after an error.
  if (error == noErr) metering.volumeTrack = newKinds ? track : nullptr;
  return error;
}

// --- Frequencies

// The channels that are analysed, and where.
struct Layout {
  // A copy of a whole AudioChannelLayout, whose length varies with its channels. Empty means that
  // no channels are known.
  std::vector<std::uint8_t> bytes;
  bool isOfMovie = false;
  void set(const AudioChannelLayout* layout, std::uint32_t size) {
    const auto* const from = reinterpret_cast<const std::uint8_t*>(layout);
    bytes.assign(from, from + size);
  }
};

// Turns a kind into channels. 'momx' and 'stmx' are fixed mixes that do not depend on the movie,
// 'dcly' follows the format of the context's parent, and 'clay' the movie's own channels. Other
// kinds are refused.
OSErr findLayout(Movie movie, OSType kind, Layout* layout) {
  const AudioChannelLayout mono{audioLayoutMono, 0, 0}, stereo{audioLayoutStereo, 0, 0};
  std::uint32_t size = 0;
  switch (kind) {
    case 'momx':
      layout->set(&mono, sizeof mono);
      return noErr;
    case 'stmx':
      layout->set(&stereo, sizeof stereo);
      return noErr;
    case 'dcly': {
      AudioChannelLayout* found = nullptr;
      const OSErr error =
          KMAudioContextGetParentContextFormat_priv((*movie)->audioContext, nullptr, &found, &size);
      // The owner takes the layout before the error is looked at, which covers both ways out. The
      // bytes are copied while it is still in scope.
      const OwnedLayout owner(found);
      if (error == noErr) layout->set(found, size);
      return error;
    }
    case 'clay':
      layout->isOfMovie = true;
      if (KMGetMoviePropertyInfo_priv(movie, 'audi', 'clay', nullptr, &size, nullptr) != noErr || size == 0)
        return noErr;  // the movie has no sound; the analyzer refuses the empty layout
      layout->bytes.resize(size);
      return KMGetMovieProperty_priv(movie, 'audi', 'clay', size, layout->bytes.data(), nullptr);
    default:
      return paramErr;
  }
}

// Puts frequency metering back to its off state. Kind 0 makes the getters refuse the kind that was
// measured before. The movie's pointer is cleared before the analyzer is disposed of, so it does
// not point to one that is going.
void endAnalyzer(Movie movie) {
  auto& metering = (*movie)->sound.metering;
  AudioAnalyzerDispose(std::exchange(metering.analyzer, nullptr));
  metering.frequencyTrack = nullptr;
  metering.frequencyKind = 0;
}

// A track decides the source: with one, the analyzer belongs to the track's media component and
// layout is not used; without one, it listens to the context with the channels in layout.
OSErr makeAnalyzer(Movie movie, Track track, const Layout& layout) {
  AudioAnalyzer* analyzer = nullptr;
  const OSErr error =
      track ? AudioAnalyzerCreateForTrack(GetTrackMediaComponent_priv(track), &analyzer)
            : AudioAnalyzerCreate(
                  (*movie)->audioContext, reinterpret_cast<const AudioChannelLayout*>(layout.bytes.data()),
                  static_cast<std::uint32_t>(layout.bytes.size()), layout.isOfMovie, &analyzer);
  (*movie)->sound.metering.analyzer = analyzer;
  if (error == noErr) (*movie)->sound.metering.frequencyTrack = track;
  return error;
}

}  // namespace

// Takes the first track that fits, in index order from 1. Frequencies need a media handler that
// can set equalizer bands, volume needs a metering property that can be written, so the two
// searches may end at different tracks.
Track findTrackToMeter(Movie movie, bool forFrequencies) {
  constexpr std::int32_t audibleAndEnabled = 6;
  for (std::int32_t index = 1;; ++index) {
    Track const track = GetMovieIndTrackType_priv(movie, index, 'ears', audibleAndEnabled);
    if (!track) return nullptr;
    Media const media = (*track)->media;
    // A media that is being disposed of may still be attached to its track, and its handler must
    // not be asked any more.
    if (!media || (*media)->disposing) continue;
    if (forFrequencies) {
      if (CallComponentCanDo((*media)->handler, MediaSetSoundEqualizerBandsSelector)) return track;
      continue;
    }
    std::uint32_t flags = 0;
    if (KMGetTrackPropertyInfo_priv(track, 'audi', soundIsMetered, nullptr, nullptr, &flags) == noErr &&
        flags & propertyIsWritable) {
      return track;
    }
  }
}

// Switches one kind on or off and leaves the other as it was. Without a context and without a
// fitting track it clears what was on and reports propertyNotAvailable, even when the caller
// wanted to switch off.
OSErr SetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool isEnabled) {
  if (!isValid(movie)) return invalidMovie;
  Track const track = (*movie)->audioContext ? nullptr : findTrackToMeter(movie, false);
  auto& metering = (*movie)->sound.metering;
  if (!track && !(*movie)->audioContext) {
    // The track that was metered so far is just going, or is not enabled any more.
    if (metering.volumeTrack) setTrackMetering(std::exchange(metering.volumeTrack, nullptr), false);
    metering.volumeKinds = 0;
    return propertyNotAvailable;
  }
  const VolumeKind wanted = volumeKind(kind);
  if (!wanted.flag) return unknownKind;
  std::uint8_t oldKinds = metering.volumeKinds;
  // With 'dcly' on (1), adding 'clay' gives 1 | 2 = 3; taking 'dcly' away then gives 3 & ~1 = 2.
  const auto newKinds =
      static_cast<std::uint8_t>(isEnabled ? oldKinds | wanted.flag : oldKinds & ~wanted.flag);
  // Another track is the first to fit now, or the movie has got a context and track is null. The
  // old track is switched off, and oldKinds becomes 0 so that switchTrack sees a fresh start on
  // the new one. newKinds was worked out before and still holds the kinds wanted.
  if (oldKinds && metering.volumeTrack && metering.volumeTrack != track) {
    setTrackMetering(metering.volumeTrack, false);
    metering.volumeTrack = nullptr;
    oldKinds = 0;
  }
  OSErr error = noErr;
  if (track) {
    error = switchTrack(movie, track, oldKinds, newKinds);
  } else if (oldKinds != newKinds) {
    // Each kind has its own element in the context, so only the one that was asked for is told.
    error = sendToMeter(movie, wanted, audioSettings, audioIsMetered, setsAudioValue, &isEnabled);
  }
  // Recorded only after success, since the reading of levels relies on these bits.
  if (error == noErr) (*movie)->sound.metering.volumeKinds = newKinds;
  return error;
}

// An unknown kind has flag 0 and so reads as off, without an error.
OSErr GetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool* isEnabled) {
  if (!isValid(movie)) return invalidMovie;
  if (!isEnabled) return paramErr;
  *isEnabled = (*movie)->sound.metering.volumeKinds & volumeKind(kind).flag;
  return noErr;
}

OSErr GetMovieAudioVolumeLevels_priv(Movie movie, OSType kind, AudioVolumeLevels* averages,
                                     AudioVolumeLevels* peaks) {
  // All the ways out meet in one place, so that any error leaves silence in both buffers, even in
  // averages that had been read before the peaks failed.
  const auto read = [&] {
    if (!isValid(movie)) return invalidMovie;
    const VolumeKind wanted = volumeKind(kind);
    const auto& metering = (*movie)->sound.metering;
    if (!wanted.flag) return unknownKind;
    if (!(metering.volumeKinds & wanted.flag)) return propertyNotAvailable;
    // A stopped movie is silent by definition here; neither the track nor the context is asked.
    if ((*movie)->rate == 0) {
      fillWithSilence(averages);
      fillWithSilence(peaks);
      return OSErr{noErr};
    }
    if (metering.volumeTrack) return GetTrackAudioVolumeLevels_priv(metering.volumeTrack, averages, peaks);
    if (!(*movie)->audioContext) return propertyNotAvailable;
    OSErr error = noErr;
    if (averages) error = sendToMeter(movie, wanted, audioLevels, audioAverages, getsAudioValue, averages);
    if (peaks && error == noErr)
      error = sendToMeter(movie, wanted, audioLevels, audioPeaks, getsAudioValue, peaks);
    return error;
  };
  const OSErr error = read();
  if (error != noErr) {
    fillWithSilence(averages);
    fillWithSilence(peaks);
  }
  return error;
}

OSErr SetTrackAudioVolumeMeteringEnabled_priv(Track track, bool isEnabled) {
  return setTrackMetering(track, isEnabled);
}
OSErr GetTrackAudioVolumeMeteringEnabled_priv(Track track, bool* isEnabled) {
  return KMGetTrackProperty_priv(track, 'audi', soundIsMetered, sizeof *isEnabled, isEnabled, nullptr);
}
OSErr GetTrackAudioVolumeLevels_priv(Track track, AudioVolumeLevels* averages, AudioVolumeLevels* peaks) {
  const OSErr error = readTrack(track, soundAverages, averages);
  return error == noErr ? readTrack(track, soundPeaks, peaks) : error;
}

// Null or 0 bands switch the analysis off, whatever the kind. Otherwise the analyzer is kept if it
// still fits, or made anew, and then given its number of bands.
OSErr SetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind, std::uint32_t* bands) {
  if (!isValid(movie)) return invalidMovie;
  const bool isOn = bands && *bands != 0;
  Track track = nullptr;
  Layout layout;
  if (isOn && (*movie)->audioContext) {
    const OSErr error = findLayout(movie, kind, &layout);
    if (error != noErr) return error;
  } else if (isOn) {
    track = findTrackToMeter(movie, true);
    if (!track) return propertyNotAvailable;
  }
  const auto& metering = (*movie)->sound.metering;
  // The same kind can mean other channels after a change of device, so the layout is compared as
  // well. When all agree, only the number of bands is set again.
  const bool isSame = isOn && metering.analyzer && metering.frequencyKind == kind &&
                      metering.frequencyTrack == track &&
                      (track || AudioAnalyzerListensTo(metering.analyzer, layout.bytes));
  if (!isSame) {
    endAnalyzer(movie);
    if (!isOn) return noErr;
    const OSErr error = makeAnalyzer(movie, track, layout);
    if (error != noErr) return error;
  }
  // After a failure nothing stays half set up: the analyzer goes and the kind returns to 0. On
  // success the kind is recorded last, because endAnalyzer has cleared it.
  const OSErr error = AudioAnalyzerSetNumBands((*movie)->sound.metering.analyzer, 0, bands);
  if (error == noErr) {
    (*movie)->sound.metering.frequencyKind = kind;
  } else {
    endAnalyzer(movie);
  }
  return error;
}

// Asks again for the kind and number of bands in use; the setter then makes a new analyzer only if
// the channels differ. An analyzer on a track has no layout to follow and is left alone.
void updateFrequencyMetering(Movie movie) {
  const auto& metering = (*movie)->sound.metering;
  std::uint32_t bands = AudioAnalyzerGetNumBands(metering.analyzer);
  Layout layout;
  // A movie that has no sound just now gets its channels later.
  const bool isKnown = bands != 0 && !metering.frequencyTrack && (*movie)->audioContext &&
                       findLayout(movie, metering.frequencyKind, &layout) == noErr && !layout.bytes.empty();
  if (isKnown)
    dropError("levels read 0 without it",
              SetMovieAudioFrequencyMeteringNumBands_priv(movie, metering.frequencyKind, &bands));
}

// While nothing is measured the recorded kind is 0, so asking for a usual kind gives paramErr and
// not 0 bands.
OSErr GetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind, std::uint32_t* bands) {
  if (!isValid(movie)) return invalidMovie;
  const auto& metering = (*movie)->sound.metering;
  if (!bands || kind != metering.frequencyKind) return paramErr;
  *bands = metering.analyzer ? AudioAnalyzerGetNumBands(metering.analyzer) : 0;
  return noErr;
}

OSErr GetMovieAudioFrequencyMeteringBandFrequencies_priv(Movie movie, OSType kind, std::uint32_t bands,
                                                         float* frequencies) {
  if (!isValid(movie)) return invalidMovie;
  const auto& metering = (*movie)->sound.metering;
  // The number has to match exactly, because the analyzer is handed frequencies without its
  // length.
  if (!frequencies || kind != metering.frequencyKind || !metering.analyzer ||
      bands != AudioAnalyzerGetNumBands(metering.analyzer)) {
    return paramErr;
  }
  return AudioAnalyzerGetBandFreqs(metering.analyzer, frequencies);
}

OSErr GetMovieAudioFrequencyLevels_priv(Movie movie, OSType kind, AudioFrequencyLevels* levels) {
  if (!levels) return paramErr;
  // Cleared before any check, so each early return leaves zeros. Two channels of 10 bands make 20
  // values; channels is widened first so that the product is made in size_t.
  std::fill_n(levels->levels, std::size_t{levels->channels} * levels->bands, 0.0f);
  if (!isValid(movie)) return invalidMovie;
  const MovieSound& sound = (*movie)->sound;
  if (kind != sound.metering.frequencyKind) return paramErr;
  if (!sound.metering.analyzer || sound.ac3PlayThroughEngaged || (*movie)->rate == 0) return noErr;
  return AudioAnalyzerGetFreqLevels(sound.metering.analyzer, levels);
}
