// What can be asked of an extraction, and set.
#include <algorithm>
#include <cstring>

#include "foundation/log.h"
#include "host/sound_samples.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/properties.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track_properties.h"
#include "movie/valid.h"
#include "output/channel_layouts.h"
#include "output/extraction/record.h"

namespace {

// Answers the client's questions about an extraction and takes its settings, addressed by a class
// and a property code. The three public functions share one path: findExtraction() and check()
// refuse dead references, inform() looks the property up in the table and adapts size and flags to
// the present state, and then readValue() or setValue() does the work. isUsualFormat links the
// settings: while it holds, a new track or insert has the format worked out anew. Once the client
// sets a format or layout, that one stays until 'disc' is switched.
constexpr OSErr badChannelLayout = -2184;
constexpr std::uint32_t settable = propertyIsReadable | propertyIsWritable;

// Each can be set only as long as nothing was extracted, unless it says otherwise.
struct Property {
  OSType propertyClass, property, type;
  // The least number of bytes the client has to supply. Layouts vary in length, so their entry has
  // 0 and inform() fills it in.
  std::size_t size;
  std::uint32_t flags;
  bool canAlwaysBeSet = false;
};
// No code occurs under both classes, which is what lets readValue() and setValue() switch on the
// code alone. 'regi' and 'regm' share the default branches, and both mean the insert on the whole
// mix.
constexpr Property properties[] = {
    {'xmov', 'disc', 'bool', 1, settable},
    {'xmov', '1trk', 'hndl', sizeof(Track), settable},
    {'xmov', 'regi', 'opaq', sizeof(AudioInsert), settable},
    {'xmov', 'time', 'trcd', sizeof(TimeRecord), settable, true},
    {'xaud', 'asbd', 'asbd', sizeof(AudioStreamBasicDescription), settable},
    {'xaud', 'clay', 'aclo', 0, settable},
    {'xaud', 'dura', 'trcd', sizeof(TimeRecord), propertyIsReadable},
    {'xaud', 'mssz', 'ui32', sizeof(std::uint32_t), propertyIsReadable},
    {'xaud', 'qual', 'ui32', sizeof(std::uint32_t), settable},
    {'xaud', 'regm', 'opaq', sizeof(AudioInsert), settable},
    {'xaud', 'regt', 'opaq', sizeof(TrackAudioInsert), settable},
};

OSErr inform(const MovieAudioExtractionRecord& extraction, OSType propertyClass, OSType property,
             Property* info) {
  const auto* const found = std::find_if(
      std::begin(properties), std::end(properties),
      [&](const Property& each) { return each.propertyClass == propertyClass && each.property == property; });
  if (found == std::end(properties)) return noSuchProperty;
  *info = *found;
  if (property == 'clay') {
    const std::uint32_t channels = GetAudioChannelCountFromLayout(extraction.layoutOrNull());
    // Room for one description per channel, as writeLayout() gives the layout in that form. An
    // empty layout also loses its readable flag, and writeLayout() relies on this when it follows
    // the pointer.
    info->size = extraction.layout.empty() ? 0 : audioChannelLayoutSize(channels);
    if (extraction.layout.empty()) info->flags = propertyIsReadableLater | propertyIsWritable;
  }
  // isFilling covers the first fill, when the client's inserts may already be called but isReady
  // is not set yet.
  if ((extraction.isReady || extraction.isFilling) && !info->canAlwaysBeSet)
    info->flags &= ~std::uint32_t{propertyIsWritable};
  return noErr;
}

OSErr check(const Kept<MovieAudioExtractionRecord>& extraction) {
  if (!extraction) return paramErr;
  return extraction->movie ? OSErr{noErr} : invalidMovie;
}

// Copied byte by byte, because the client's pointer need not be aligned for T. T has to be a plain
// type for that.
template <typename T>
T valueAt(const void* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}
template <typename T>
OSErr write(void* to, const T& value) {
  std::memcpy(to, &value, sizeof value);
  return noErr;
}

// --- Reading

// The procedures that the client registered; their layouts are not told.
AudioInsert insertOf(const MovieAudioExtractionRecord& extraction, std::int32_t trackID) {
  AudioInsert insert{};
  if (const ExtractionInsert* const found = extraction.insertFor(trackID)) {
    insert.refCon = found->record.refCon;
    insert.process = found->record.process;
    insert.reset = found->record.reset;
    insert.finalize = found->record.finalize;
  }
  return insert;
}

// With a description of each channel, whatever form it has here.
OSErr writeLayout(const MovieAudioExtractionRecord& extraction, std::uint32_t size, void* to) {
  const AudioChannelLayout& layout = *extraction.layoutOrNull();
  std::int32_t status = 0;
  if (layout.tag == audioLayoutByBitmap) {
    status = AudioFormatGetProperty('cmpb', sizeof layout.bitmap, &layout.bitmap, &size, to);
  } else if (layout.tag != audioLayoutByDescriptions) {
    status = AudioFormatGetProperty('cmpl', sizeof layout.tag, &layout.tag, &size, to);
  } else {
    std::memcpy(to, &layout, std::min<std::size_t>(size, extraction.layout.size()));
  }
  return status == 0 ? OSErr{noErr} : badChannelLayout;
}

TimeRecord remaining(MovieAudioExtraction extraction) {
  if (!extraction->isReady) {
    // Before the preparation there is no clone, so the original movie is measured afresh.
    // measure() may also raise primingFrames, which a mere question should not change, so the old
    // value is put back.
    const std::int64_t priming = extraction->primingFrames;
    extraction->totalFrames = 0;
    measure(extraction, extraction->movie, extraction->track);
    extraction->primingFrames = priming;
  }
  // A start that was set but not applied counts already. With 88200 frames in all and a start at
  // one second of 44100 Hz, 44100 remain.
  const std::int64_t position =
      extraction->startIsPending ? startInFrames(*extraction) : extraction->position;
  // Here the scale may be 0, namely when no rate is known; startInFrames() has to convert and
  // therefore needs at least 1.
  const auto scale = static_cast<TimeScale>(std::clamp(extraction->format.sampleRate, 0.0, 2e9));
  return {std::max<std::int64_t>(extraction->totalFrames - position, 0), scale, nullptr};
}

OSErr readTrackInsert(const MovieAudioExtractionRecord& extraction, void* value) {
  // The value goes both ways: the client names the track in it and gets the insert back in the
  // same struct.
  auto both = valueAt<TrackAudioInsert>(value);
  if (!isValid(both.track) || (*both.track)->trackID == 0) return invalidTrack;
  both.insert = insertOf(extraction, (*both.track)->trackID);
  return write(value, both);
}

OSErr readValue(MovieAudioExtraction extraction, OSType property, std::uint32_t size, void* value) {
  switch (property) {
    case 'disc':
      return write(value, extraction->isDiscrete);
    case '1trk':
      return write(value, extraction->track);
    case 'time': {
      TimeRecord time = extraction->start;
      // applyStart() has by then put the start into the scale of output frames, so position fits
      // the record's scale.
      if (!extraction->startIsPending) time.value = extraction->position;
      return write(value, time);
    }
    case 'asbd':
      return write(value, extraction->format);
    case 'clay':
      return writeLayout(*extraction, size, value);
    case 'dura':
      return write(value, remaining(extraction));
    case 'mssz':
      return write(value, extraction->sampleSize);
    case 'qual':
      return write(value, extraction->quality);
    case 'regt':
      return readTrackInsert(*extraction, value);
    default:
      return write(value, insertOf(*extraction, 0));
  }
}

// --- Setting

OSErr setLayout(MovieAudioExtraction extraction, std::uint32_t size, const void* value) {
  if (!value) logTrouble("MovieAudioExtraction: Setting a NULL channel layout will soon return an error!");
  if (!ValidateAudioChannelLayout(static_cast<const AudioChannelLayout*>(value), size))
    return badChannelLayout;
  const auto* const bytes = static_cast<const std::uint8_t*>(value);
  extraction->layout.assign(bytes, bytes + size);
  extraction->isUsualFormat = false;
  return noErr;
}

OSErr setFormat(MovieAudioExtraction extraction, const AudioStreamBasicDescription& format) {
  // What a frame holds has to be what it is made of, or buffers would be written beyond their end. Nothing is
  // said yet by a format without channels.
  const bool isInterleaved = !(format.formatFlags & audioIsNonInterleaved);
  // 24 bits in two interleaved channels need 2 times 3, so 6 bytes a frame; 20 bits round up to 3
  // bytes as well.
  const std::uint64_t samples = isInterleaved ? format.channelsPerFrame : 1;
  const bool fits = AudioSamplesAreWritable(format) &&
                    format.bytesPerFrame >= samples * ((std::uint64_t{format.bitsPerChannel} + 7) / 8);
  if (format.channelsPerFrame > 0 && !fits) return paramErr;
  // Written as a negation so that a rate that is not a number is refused too. Zero is accepted,
  // and a fill then gives no frames.
  if (!(format.sampleRate >= 0 && format.sampleRate <= 1e6)) return paramErr;
  extraction->format = format;
  extraction->isUsualFormat = false;
  // Who wants one or two channels need not say where they are heard.
  constexpr AudioChannelLayout usual[]{{audioLayoutMono, 0, 0}, {audioLayoutStereo, 0, 0}};
  const std::uint32_t channels = format.channelsPerFrame;
  // A layout with the right number of channels is kept. Beyond two channels the client has to set
  // one itself, or prepare() refuses; one channel picks usual[0], which is mono.
  const bool isKnown = channels == GetAudioChannelCountFromLayout(extraction->layoutOrNull());
  if (isKnown || channels == 0 || channels > std::size(usual)) return noErr;
  return setLayout(extraction, sizeof usual[0], &usual[channels - 1]);
}

OSErr setInsert(MovieAudioExtraction extraction, std::int32_t trackID, const AudioInsert& insert) {
  auto& all = extraction->inserts;
  std::unique_ptr<ExtractionInsert> made;
  // Without a process procedure the call only removes the insert there is. A new one is checked in
  // full before the old one is touched.
  if (insert.process) {
    if (!insert.reset || !ValidateAudioChannelLayout(insert.inputLayout, insert.inputLayoutSize) ||
        !ValidateAudioChannelLayout(insert.outputLayout, insert.outputLayoutSize)) {
      return paramErr;
    }
    made = std::make_unique<ExtractionInsert>(trackID, insert);
  }
  // The client hears of the end of the old one, and may set another by then.
  std::unique_ptr<ExtractionInsert> old;
  const auto found =
      std::find_if(all.begin(), all.end(), [&](const auto& each) { return each->trackID == trackID; });
  if (found != all.end()) {
    // Taken out of the list before it ends, so the list is whole when the client's code runs; old
    // goes when this function returns.
    old = std::move(*found);
    all.erase(found);
  }
  if (!made) return noErr;
  all.insert(all.begin(), std::move(made));
  // An insert can change the channels of the mix, which matters only while the format is not the
  // client's own.
  return extraction->isUsualFormat ? findUsualFormat(extraction) : OSErr{noErr};
}

OSErr setTrackInsert(MovieAudioExtraction extraction, const TrackAudioInsert& value) {
  if (!isValid(value.track) || (*value.track)->trackID == 0) return invalidTrack;
  // Asks only whether the track knows inserts at all; an error is passed on to the client.
  const OSErr error =
      KMGetTrackPropertyInfo_priv(value.track, 'audi', soundInsert, nullptr, nullptr, nullptr);
  return error == noErr ? setInsert(extraction, (*value.track)->trackID, value.insert) : error;
}

OSErr setTime(MovieAudioExtraction extraction, TimeRecord time) {
  // The time is stored in the client's scale and takes effect at the next fill, so this also
  // serves to jump during an extraction.
  if (time.scale < 1) return paramErr;
  time.value = std::max<wide>(time.value, 0);
  extraction->start = time;
  extraction->startIsPending = true;
  return noErr;
}

OSErr setValue(MovieAudioExtraction extraction, OSType property, std::uint32_t size, const void* value) {
  switch (property) {
    case 'disc': {
      // Read as a byte, since a bool holding anything but 0 or 1 is undefined.
      const bool isDiscrete = valueAt<std::uint8_t>(value) != 0;
      // Setting the same value again must not lose a format the client chose, as the lines below
      // would.
      if (isDiscrete == extraction->isDiscrete) return noErr;
      extraction->isDiscrete = isDiscrete;
      extraction->isUsualFormat = true;
      return findUsualFormat(extraction);
    }
    case '1trk': {
      const Track track = valueAt<Track>(value);
      if (track == extraction->track) return noErr;
      extraction->track = track;
      return extraction->isUsualFormat ? findUsualFormat(extraction) : OSErr{noErr};
    }
    case 'time':
      return setTime(extraction, valueAt<TimeRecord>(value));
    case 'asbd':
      return setFormat(extraction, valueAt<AudioStreamBasicDescription>(value));
    case 'clay':
      return setLayout(extraction, size, value);
    case 'qual':
      extraction->quality = valueAt<std::uint32_t>(value);
      return noErr;
    case 'regt':
      return setTrackInsert(extraction, valueAt<TrackAudioInsert>(value));
    default:
      return setInsert(extraction, 0, valueAt<AudioInsert>(value));
  }
}

}  // namespace

OSErr MovieAudioExtractionGetPropertyInfo_priv(MovieAudioExtraction reference, OSType propertyClass,
                                               OSType property, OSType* type, std::uint32_t* size,
                                               std::uint32_t* flags) {
  const auto extraction = findExtraction(reference);
  Property info;
  OSErr error = check(extraction);
  if (error == noErr) error = inform(*extraction.get(), propertyClass, property, &info);
  if (error != noErr) return error;
  if (type) *type = info.type;
  if (size) *size = static_cast<std::uint32_t>(info.size);
  if (flags) *flags = info.flags;
  return noErr;
}

OSErr MovieAudioExtractionGetProperty_priv(MovieAudioExtraction reference, OSType propertyClass,
                                           OSType property, std::uint32_t size, void* value,
                                           std::uint32_t* sizeUsed) {
  const auto extraction = findExtraction(reference);
  Property info;
  OSErr error = check(extraction);
  if (error == noErr) error = inform(*extraction.get(), propertyClass, property, &info);
  if (error != noErr) return error;
  if (!(info.flags & propertyIsReadable)) return propertyNotAvailable;
  if (!value) return paramErr;
  if (size < info.size) return bufferTooSmall;
  error = readValue(extraction.get(), property, size, value);
  // Tells the size of the value, not that of the client's buffer.
  if (error == noErr && sizeUsed) *sizeUsed = static_cast<std::uint32_t>(info.size);
  return error;
}

OSErr MovieAudioExtractionSetProperty_priv(MovieAudioExtraction reference, OSType propertyClass,
                                           OSType property, std::uint32_t size, const void* value) {
  return withoutExceptions([&]() -> OSErr {
    const auto extraction = findExtraction(reference);
    Property info;
    OSErr error = check(extraction);
    if (error == noErr) error = inform(*extraction.get(), propertyClass, property, &info);
    if (error != noErr) return error;
    // A null layout goes on to setLayout(), which logs it.
    if (!value && property != 'clay') return paramErr;
    if (!(info.flags & propertyIsWritable)) return propertyIsReadOnly;
    // A new layout may have fewer channels than the old one.
    if (property != 'clay' && size < info.size) return bufferTooSmall;
    return setValue(extraction.get(), property, size, value);
  });
}
