#include "sound_source.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "handler.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/shown_moments.h"
#include "kinemo/sound_descriptions.h"
#include "kinemo/tracks.h"
#include "shared/loudspeakers.h"

namespace {

// Some programs write layouts that nobody else knows.
bool isKnown(std::vector<std::uint8_t>& layout) {
  AudioChannelLayout* named = nullptr;
  const OSErr error =
      AudioChannelLayoutExpandIfPossible(reinterpret_cast<AudioChannelLayout*>(layout.data()), &named);
  std::free(named);
  return error == noErr || error == memFullErr;
}

std::vector<std::uint8_t> bytesOf(const AudioChannelLayout& layout) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&layout);
  return {bytes, bytes + sizeof layout};
}

// Where sound is heard whose description has this layout or, when it is empty, says nothing. Decoders make
// the channels in the order of the loudspeakers, whatever order they have in packets.
std::vector<std::uint8_t> heardLayout(const AudioStreamBasicDescription& format,
                                      std::vector<std::uint8_t> stored) {
  AudioChannelLayout layout = usualLayout(format.channelsPerFrame);
  if (!stored.empty() && !isKnown(stored)) stored.clear();
  if (stored.empty()) return format.channelsPerFrame > 0 ? bytesOf(layout) : stored;
  if (format.format == 'lpcm') return stored;
  constexpr std::uint32_t centre = 0x4;
  const std::uint32_t loudspeakers =
      loudspeakersOf(*reinterpret_cast<const AudioChannelLayout*>(stored.data()));
  // Some programs say of all mono sound that it is for the loudspeaker in the centre.
  if (layout.tag == audioLayoutMono && loudspeakers == centre) return bytesOf(layout);
  if (layout.tag != audioLayoutByBitmap || loudspeakers == 0) return stored;
  layout.bitmap = loudspeakers;
  return bytesOf(layout);
}

// They are the loudest sound in other formats.
bool isSilentInZeros(const AudioStreamBasicDescription& format) {
  return format.format == 'lpcm' && format.formatFlags & (audioIsFloat | audioIsSigned);
}

bool isZero(std::uint8_t byte) { return byte == 0; }

}  // namespace

// Whatever is missing because memory is short is looked for again.
void SoundSource::learn() {
  if (isKnown_ || isReading_) return;
  std::vector<Description> all(1);
  KMSampleTable const table = handler_.samples().table();
  SampleDescriptionHandle copy = nullptr;
  bool isShort = false;
  const auto succeeds = [&](OSErr result) {
    isShort |= result == memFullErr;
    return result == noErr;
  };
  while (succeeds(
      KMSampleTableCopySampleDescription(table, static_cast<std::int32_t>(all.size()), nullptr, &copy))) {
    const OwnedHandle owned(reinterpret_cast<Handle>(copy));
    auto* const sound = reinterpret_cast<SoundDescriptionHandle>(copy);
    Description made;
    made.dataRef = (*copy)->dataRefIndex;
    if (succeeds(KMSoundDescriptionGetProperty(sound, 'sdes', 'asbd', sizeof made.format, &made.format,
                                               nullptr))) {
      made.samples = made.format;
    }
    std::uint32_t size = 0, flags = 0;
    if (succeeds(KMSoundDescriptionGetPropertyInfo(sound, 'sdes', 'clay', nullptr, &size, &flags)) &&
        size >= sizeof(AudioChannelLayout)) {
      made.layout.resize(size);
      if (!succeeds(KMSoundDescriptionGetProperty(sound, 'sdes', 'clay', size, made.layout.data(), nullptr)))
        made.layout.clear();
    }
    if (made.layout.empty() && made.format.channelsPerFrame > 2) {
      if (const std::uint32_t tag = layoutOfPackets(sound, made.format)) made.layout = bytesOf({tag, 0, 0});
    }
    made.layout = heardLayout(made.format, std::move(made.layout));
    all.push_back(std::move(made));
  }
  descriptions_ = std::move(all);
  findWidest();
  isKnown_ = !isShort;
  hasDecoders_ = false;
}

bool SoundSource::mayHaveDecoderNow() const {
  return hasDecoders_ && decoderSeed_ != GetComponentTypeModSeed('adec') &&
         std::any_of(descriptions_.begin() + 1, descriptions_.end(),
                     [](const Description& each) { return !each.isReadable; });
}

void SoundSource::openDecoders() {
  learn();
  if (hasDecoders_) return;
  decoderSeed_ = GetComponentTypeModSeed('adec');
  KMSampleTable const table = handler_.samples().table();
  for (std::size_t i = 1; i < descriptions_.size(); ++i) {
    Description& each = descriptions_[i];
    const auto number = static_cast<std::int32_t>(i);
    SampleDescriptionHandle copy = nullptr;
    const OSErr error = KMSampleTableCopySampleDescription(table, number, nullptr, &copy);
    const OwnedHandle owned(reinterpret_cast<Handle>(copy));
    isKnown_ &= error != memFullErr;
    // Some descriptions do not say how long a frame of one byte for each sample is.
    if (each.format.format != 'lpcm' && AudioSamplesAreReadable(each.format))
      each.samples.bytesPerFrame = each.format.channelsPerFrame;
    if (copy && !AudioSamplesAreReadable(each.format))
      each.packets = SoundPackets::open(handler_, number, reinterpret_cast<SoundDescriptionHandle>(copy));
    if (each.packets) each.samples = each.packets->format();
    // What lies in a file is one buffer, whatever its description says.
    const bool isInOneBuffer =
        each.samples.channelsPerFrame == 1 || !(each.samples.formatFlags & audioIsNonInterleaved);
    each.isReadable = AudioSamplesAreReadable(each.samples) && isInOneBuffer && each.samples.sampleRate > 0 &&
                      each.samples.channelsPerFrame <= mostSoundChannels;
    each.stretch = stretchOf(number, each);
    if (each.packets) each.packets->stretch = each.stretch;
  }
  findWidest();
  const Description& widest = descriptions_[widest_];
  const std::uint32_t channels = widest.samples.channelsPerFrame;
  const AudioChannelLayout usual = usualLayout(channels);
  for (Description& each : descriptions_) {
    const std::uint32_t own = each.samples.channelsPerFrame;
    const AudioChannelLayout usualOwn = usualLayout(own);
    const AudioChannelLayout *const from = layoutOf(each, usualOwn), *const to = layoutOf(widest, usual);
    if (!each.isReadable || (own == channels && AudioChannelLayoutsAreEquivalent(from, to))) continue;
    each.gains = AudioMixingGains(from, own, to, channels);
  }
  hasDecoders_ = true;  // not when memory was short on the way
}

double SoundSource::stretchOf(std::int32_t number, const Description& description) const {
  constexpr double rounding = 0.01;
  EntryRange entries = handler_.samples().entries();
  const auto entry = std::ranges::find(
      entries, number, [](const KMSampleTableEntry& each) { return std::int32_t{each.descriptionID}; });
  const double scale = handler_.display.mediaScale, rate = description.format.sampleRate;
  if (entry == entries.end() || !(scale > 0) || !(rate > 0)) return 1;
  const bool isPacked = description.format.format != 'lpcm';
  const bool areInPackets = handler_.samples().areInPackets(number);
  const std::uint32_t frames = areInPackets ? description.format.framesPerPacket : 1;
  const bool areFrames = isPacked || std::int64_t{entry->dataSize} == std::int64_t{entry->numberOfSamples} *
                                                                          description.format.bytesPerFrame;
  if (frames == 0 || !areFrames) return 1;
  const double stretch = static_cast<double>(entry->decodeDuration) * rate / frames / scale;
  if (std::abs(stretch - 1) < rounding) return 1;
  // Decoders may make twice as much of a packet as it says: then only the edits tell.
  return !isPacked || std::abs(speedOfEdits() / stretch - 1) < rounding ? stretch : 1;
}

// How fast the first edit plays that is not empty.
double SoundSource::speedOfEdits() const {
  PlayedEdit edit{};
  const Track track = handler_.display.track;
  for (TimeValue64 time = 0; track && KMGetPlayedEdit(track, time, &edit); time = edit.end) {
    if (edit.mediaStart >= 0) return edit.rate / 65536.0;
  }
  return 1;
}

const AudioChannelLayout* SoundSource::layoutOf(const Description& description,
                                                const AudioChannelLayout& usual) {
  const std::vector<std::uint8_t>& own = description.layout;
  return own.empty() ? &usual : reinterpret_cast<const AudioChannelLayout*>(own.data());
}

// A clip with one channel takes none from those beside it.
void SoundSource::findWidest() {
  widest_ = descriptions_.size() > 1 ? 1 : 0;
  const auto rank = [this](std::size_t i) {
    return std::pair(descriptions_[i].isReadable, descriptions_[i].samples.channelsPerFrame);
  };
  for (std::size_t i = 2; i < descriptions_.size(); ++i) {
    if (rank(i) > rank(widest_)) widest_ = i;
  }
}
AudioStreamBasicDescription SoundSource::format() {
  learn();
  return descriptions_[widest_].format;
}
const std::vector<std::uint8_t>& SoundSource::layout() {
  learn();
  return descriptions_[widest_].layout;
}
bool SoundSource::isReadable() {
  openDecoders();
  return descriptions_[widest_].isReadable;
}

// False behind the end of the track.
bool SoundSource::find(std::int64_t frame, Stretch* stretch) {
  const double rate = frameRate(), movieScale = handler_.display.movieScale;
  const double time = std::floor(static_cast<double>(frame) * movieScale / rate + 1e-6);
  if (!handler_.display.track || time > INT32_MAX) return false;
  PlayedEdit edit{};
  if (!KMGetPlayedEdit(handler_.display.track, static_cast<TimeValue64>(time), &edit)) return false;
  const auto start = static_cast<double>(edit.start), end = static_cast<double>(edit.end);
  stretch->first = frame;
  stretch->end = std::max(frame + 1, static_cast<std::int64_t>(std::ceil(end * rate / movieScale - 1e-6)));
  stretch->isRounded = std::fmod(rate, movieScale) != 0;
  stretch->start = start / movieScale;
  stretch->speed = edit.rate == 0 ? 1 : edit.rate / 65536.0;
  const double mediaScale = handler_.display.mediaScale;
  stretch->mediaStart = edit.mediaStart < 0 ? -1 : static_cast<double>(edit.mediaStart) / mediaScale;
  return true;
}

// Whether the clip that an edit plays has its last frame, too. After a cut between two frames it may lack that, and
// behind it in the media there is silence, or another clip.
bool SoundSource::hasLastFrame(const Stretch& stretch) {
  const double rate = frameRate();
  const auto runAt = [&](std::int64_t frame) {
    const double inEdit = static_cast<double>(frame) / rate - stretch.start;
    const double time = (stretch.mediaStart + inEdit * stretch.speed) * handler_.display.mediaScale;
    std::int64_t end = 0;
    return inEdit < 0 ? std::nullopt : entryAt(static_cast<std::int64_t>(std::floor(time + 1e-6)), 0, &end);
  };
  const std::optional<KMSampleTableEntry> before = runAt(stretch.end - 2), last = runAt(stretch.end - 1);
  if (!before) return true;
  return last && last->descriptionID == before->descriptionID &&
         (last->firstSampleNum == before->firstSampleNum ||
          last->dataOffset == before->dataOffset + before->dataSize);
}

// The run of samples that holds a time of the media, and where the runs of its description end, if that is
// before `wanted`.
std::optional<KMSampleTableEntry> SoundSource::entryAt(std::int64_t mediaTime, std::int64_t wanted,
                                                       std::int64_t* end) const {
  const Samples& samples = handler_.samples();
  Run found;
  if (samples.findAt(mediaTime, &found)) return std::nullopt;
  const auto endOf = [](const KMSampleTableEntry& entry) {
    return entry.firstDecodeTime + entry.numberOfSamples * entry.decodeDuration;
  };
  *end = endOf(found.entry);
  for (Run next = found;
       *end < wanted && samples.next(&next) && next.entry.descriptionID == found.entry.descriptionID;)
    *end = endOf(next.entry);
  return found.entry;
}

FoundSound SoundSource::read(std::int64_t first, std::uint32_t frames, bool waits, float* const* channels) {
  if (isReading_) return FoundSound::nothing;
  if (!isReadable()) return FoundSound::silence;  // of no channels
  const struct Reading {
    bool& is;
    explicit Reading(bool& flag) : is(flag) { is = true; }
    ~Reading() { is = false; }
  } reading(isReading_);
  waits_ = waits;
  return readEdits(first, frames, channels);
}

FoundSound SoundSource::readEdits(std::int64_t first, std::uint32_t frames, float* const* channels) {
  for (std::uint32_t i = 0; i < this->channels(); ++i) std::fill_n(channels[i], frames, 0.0f);
  FoundSound all = FoundSound::silence;
  Stretch stretch;
  std::uint32_t done = first < 0 ? static_cast<std::uint32_t>(std::min<std::int64_t>(-first, frames)) : 0;
  while (done < frames && find(first + done, &stretch)) {
    const auto left =
        static_cast<std::uint32_t>(std::min<std::int64_t>(frames - done, stretch.end - stretch.first));
    std::uint32_t read = left;
    if (stretch.mediaStart >= 0) {
      const FoundSound found = readStretch(stretch, first + done, left, done, channels, &read);
      if (found == FoundSound::nothing) return found;
      all = std::max(all, found);
    }
    done += read;
    if (first + done == stretch.end && stretch.isRounded && stretch.mediaStart >= 0 &&
        !hasLastFrame(stretch)) {
      std::vector<float*> last;  // plays the frame before once more
      for (std::uint32_t i = 0; i < this->channels(); ++i) last.push_back(channels[i] + done - 1);
      all = std::max(all, readEdits(stretch.end - 2, 1, last.data()));
    }
  }
  return all;
}

// Reads what one description of the media has of a stretch, and says how many frames that were.
FoundSound SoundSource::readStretch(const Stretch& stretch, std::int64_t first, std::uint32_t frames,
                                    std::uint32_t offset, float* const* channels, std::uint32_t* done) {
  // Then even the lowest tone is too high for anybody, and each frame would have packets of its own to decode.
  constexpr double mostSpeed = 1000;
  if (std::abs(stretch.speed) > mostSpeed) return FoundSound::silence;
  const double rate = frameRate(), mediaScale = handler_.display.mediaScale;
  const double seconds =
      stretch.mediaStart + (static_cast<double>(first) / rate - stretch.start) * stretch.speed;
  std::int64_t end = 0;
  const double wanted = std::ceil((seconds + frames / rate * stretch.speed) * mediaScale) + 1;
  const std::optional<KMSampleTableEntry> entry =
      entryAt(static_cast<std::int64_t>(std::floor(seconds * mediaScale + 1e-6)),
              static_cast<std::int64_t>(wanted), &end);
  const auto number = entry ? static_cast<std::size_t>(entry->descriptionID) : descriptions_.size();
  if (number >= descriptions_.size() || !descriptions_[number].isReadable) {
    // Looks again a little later.
    if (entry) *done = std::min(frames, 64u);
    return FoundSound::silence;
  }
  const Description& description = descriptions_[number];
  const auto last = static_cast<double>(stretch.speed < 0 ? entry->firstDecodeTime : end);
  const double untilEnd = std::ceil((last / mediaScale - seconds) / stretch.speed * rate - 1e-6);
  *done = static_cast<std::uint32_t>(std::clamp(untilEnd, 1.0, static_cast<double>(frames)));

  // How far the media is shifted is the same for the whole edit, so that no sample is lost or heard twice. Where an
  // edit begins between two frames, its media's time was rounded up already.
  const double mediaRate = description.samples.sampleRate / description.stretch;
  // Of sound that goes by so fast most is left out, and only what is around each frame is read.
  constexpr double wholeSpeed = 16, mostAtOnce = 0x1000;
  const double passed = std::abs(mediaRate / rate * stretch.speed);
  if (passed > wholeSpeed)
    *done = static_cast<std::uint32_t>(std::clamp(mostAtOnce / passed, 1.0, static_cast<double>(*done)));
  const auto shift = static_cast<std::int64_t>(
      std::floor((stretch.mediaStart - stretch.start * stretch.speed) * mediaRate + 1e-4));
  const FoundSound found = mediaRate / rate * stretch.speed == 1
                               ? readMedia(description, first + shift, *done, &samples_)
                               : interpolate(description, stretch, rate, first, *done);
  if (found == FoundSound::sound) mix(description, *done, offset, channels);
  return found;
}

// Reads frames of the track, in its rate, where those of the media go by faster or slower.
FoundSound SoundSource::interpolate(const Description& description, const Stretch& stretch, double rate,
                                    std::int64_t first, std::uint32_t frames) {
  const double mediaRate = description.samples.sampleRate / description.stretch,
               ratio = mediaRate / rate * stretch.speed;
  if (!interpolator_ || interpolated_ != ratio) interpolator_ = std::make_unique<AudioInterpolator>(ratio);
  interpolated_ = ratio;
  const auto place = [&](std::uint32_t i) {
    const double at = static_cast<double>(first + i) / rate - stretch.start;
    return (stretch.mediaStart + at * stretch.speed) * mediaRate;
  };
  const auto reach = static_cast<std::int64_t>(interpolator_->reach());
  const double low = std::min(place(0), place(frames - 1)), high = std::max(place(0), place(frames - 1));
  const std::int64_t from = static_cast<std::int64_t>(std::floor(low)) - reach;
  const std::int64_t to = static_cast<std::int64_t>(std::floor(high)) + reach + 1;
  std::vector<std::vector<float>> all;
  const FoundSound found = readMedia(description, from, static_cast<std::uint32_t>(to - from + 1), &all);
  if (found != FoundSound::sound) return found;
  // Where the clip begins between two frames, the first of these is not its own.
  const double inside = std::min(std::ceil(low), std::floor(high));
  continueClip(description, static_cast<std::int64_t>(inside), from, &all);
  samples_.resize(all.size());
  for (std::size_t channel = 0; channel < all.size(); ++channel) {
    samples_[channel].resize(frames);
    for (std::uint32_t i = 0; i < frames; ++i) {
      const double exact = place(i), whole = std::floor(exact);
      samples_[channel][i] =
          interpolator_->at(all[channel].data() + (static_cast<std::int64_t>(whole) - from), exact - whole);
    }
  }
  return found;
}

// Around a clip there is silence, or sound of another kind. The first and last sample go on there, or those
// between would become softer. `from` is the first frame that was read, `inside` one that the clip has.
void SoundSource::continueClip(const Description& description, std::int64_t inside, std::int64_t from,
                               std::vector<std::vector<float>>* samples) const {
  const auto count = static_cast<std::int64_t>(samples->front().size());
  const double unit = handler_.display.mediaScale * description.stretch / description.samples.sampleRate;
  const auto timeOf = [=](std::int64_t frame) {
    return static_cast<std::int64_t>(std::floor(static_cast<double>(frame) * unit + 1e-6));
  };
  const auto placeOf = [=](std::int64_t time) {
    return std::clamp<std::int64_t>(std::llround(static_cast<double>(time) / unit) - from, 0, count);
  };
  std::int64_t end = 0;
  std::optional<KMSampleTableEntry> first = entryAt(timeOf(inside), timeOf(from + count) + 1, &end);
  if (!first) return;
  Run before;
  while (placeOf(first->firstDecodeTime) > 0 &&
         handler_.samples().find(first->firstSampleNum - 1, &before) == noErr &&
         before.entry.descriptionID == first->descriptionID)
    first = before.entry;
  const std::int64_t start = placeOf(first->firstDecodeTime), stop = placeOf(end);
  if (start >= stop) return;
  for (std::vector<float>& channel : *samples) {
    std::fill_n(channel.begin(), start, channel[static_cast<std::size_t>(start)]);
    std::fill(channel.begin() + stop, channel.end(), channel[static_cast<std::size_t>(stop - 1)]);
  }
}

// Adds what was read last to the track's channels.
void SoundSource::mix(const Description& description, std::uint32_t frames, std::uint32_t offset,
                      float* const* to) const {
  const auto sources = static_cast<std::uint32_t>(samples_.size());
  const auto add = [&](std::uint32_t channel, std::uint32_t from, float gain) {
    AudioAddSamples(to[channel] + offset, samples_[from].data(), frames, gain);
  };
  for (std::uint32_t channel = 0; channel < descriptions_[widest_].samples.channelsPerFrame; ++channel) {
    if (description.gains.empty()) add(channel, channel, 1);
    for (std::uint32_t from = 0; !description.gains.empty() && from < sources; ++from)
      add(channel, from, description.gains[channel * sources + from]);
  }
}

// Reads frames of the media in their own rate, with silence where there are none of this description.
FoundSound SoundSource::readMedia(const Description& description, std::int64_t first, std::uint32_t frames,
                                  std::vector<std::vector<float>>* samples) {
  const AudioStreamBasicDescription& format = description.samples;
  samples->resize(format.channelsPerFrame);
  for (auto& each : *samples) each.assign(frames, 0);
  if (description.packets) {
    const OSErr error = description.packets->read(first, frames, waits_, samples);
    return error == noErr ? FoundSound::sound : FoundSound::nothing;
  }
  const double mediaScale = handler_.display.mediaScale * description.stretch;
  FoundSound all = FoundSound::silence;
  std::uint32_t done = first < 0 ? static_cast<std::uint32_t>(std::min<std::int64_t>(-first, frames)) : 0;
  while (done < frames) {
    std::int64_t end = 0;
    const double time = static_cast<double>(first + done) * mediaScale / format.sampleRate;
    const std::optional<KMSampleTableEntry> entry =
        entryAt(static_cast<std::int64_t>(std::floor(time + 1e-6)), 0, &end);
    if (!entry) break;
    // In a run the frames follow each other, however many of them are one sample.
    const auto frameAt = [&](std::int64_t at) {
      return std::llround(static_cast<double>(at) * format.sampleRate / mediaScale);
    };
    const std::int64_t start = frameAt(entry->firstDecodeTime);
    const std::int64_t until =
        frameAt(entry->firstDecodeTime + entry->numberOfSamples * entry->decodeDuration);
    const std::int64_t inEntry = std::max<std::int64_t>(first + done - start, 0);
    const std::int64_t there = entry->dataSize / format.bytesPerFrame - inEntry;
    const auto count =
        static_cast<std::uint32_t>(std::clamp<std::int64_t>(until - (first + done), 1, frames - done));
    const auto read = static_cast<std::uint32_t>(std::clamp<std::int64_t>(there, 0, count));
    const auto& own = descriptions_[static_cast<std::size_t>(entry->descriptionID)];
    if (&own == &description && read > 0) {
      std::vector<float*> to;
      for (auto& each : *samples) to.push_back(each.data() + done);
      const FoundSound found =
          readSamples(description, entry->dataOffset + inEntry * format.bytesPerFrame, read, to);
      if (found == FoundSound::nothing) return found;
      all = std::max(all, found);
    }
    done += count;
  }
  return all;
}

FoundSound SoundSource::readSamples(const Description& description, std::int64_t offset, std::uint32_t frames,
                                    const std::vector<float*>& to) {
  const std::uint32_t frameSize = description.samples.bytesPerFrame, size = frames * frameSize;
  MediaData& data = handler_.data();
  // Sound of another rate is read a little beyond a cut, where another clip may lie by now. The last sample goes on there.
  const auto [start, end] = data.stretchOfFilm(description.dataRef);
  if (offset < end && offset + size > start && (offset < start || offset + size > end)) {
    const std::int64_t before = (std::max<std::int64_t>(start - offset, 0) + frameSize - 1) / frameSize;
    const std::int64_t behind = std::min(end - offset, std::int64_t{size}) / frameSize;
    if (before >= behind) return FoundSound::nothing;
    std::vector<float*> inside;
    for (float* const channel : to) inside.push_back(channel + before);
    const FoundSound found = readSamples(description, offset + before * frameSize,
                                         static_cast<std::uint32_t>(behind - before), inside);
    for (float* const channel : to) {
      std::fill_n(channel, before, channel[before]);
      std::fill(channel + behind, channel + frames, channel[behind - 1]);
    }
    return found;
  }
  OSErr error = waits_ ? OSErr{noErr} : data.availability(description.dataRef, offset, size);
  bytes_.resize(size);
  const void* const from = bytes_.data();
  if (error == noErr) error = data.read(description.dataRef, offset, bytes_.data(), size);
  if (error != noErr) return lacksSound(error, waits_) ? FoundSound::nothing : FoundSound::silence;
  if (!isSilentInZeros(description.samples)) frames -= missingAtEnd(description, offset);
  if (frames == 0) return FoundSound::silence;
  AudioReadSamples(description.samples, &from, frames, to.data());
  return FoundSound::sound;
}

// How many frames of what was read last from there are missing. Where a film was cut off its file can have zeros; low and
// loud sound has some, too, but not for so long.
std::uint32_t SoundSource::missingAtEnd(const Description& description, std::int64_t offset) {
  constexpr std::uint32_t few = 256;
  constexpr double lowestTone = 20;  // Hz
  const std::uint32_t frameSize = description.samples.bytesPerFrame;
  const auto last = std::find_if_not(bytes_.rbegin(), bytes_.rend(), isZero);
  const auto frames = static_cast<std::uint32_t>(last - bytes_.rbegin()) / frameSize;
  if (frames < few) return 0;
  std::vector<std::uint8_t> around(static_cast<std::size_t>(description.samples.sampleRate / lowestTone) *
                                   frameSize);
  const auto size = static_cast<std::uint32_t>(around.size());
  const auto hasNothing = [&](std::int64_t start) {
    MediaData& data = handler_.data();
    return start >= 0 && (waits_ || data.availability(description.dataRef, start, size) == noErr) &&
           data.read(description.dataRef, start, around.data(), size) == noErr &&
           std::all_of(around.begin(), around.end(), isZero);
  };
  const std::int64_t end = offset + std::ssize(bytes_);
  return hasNothing(end - size) || hasNothing(end - std::int64_t{frames} * frameSize) ? frames : 0;
}
