/*
 * Gives the sound of a track to an audio context, which fetches it piece by piece. What the movie
 * does leads to reading ahead from the source into caches, and the functions the context calls
 * only copy from these, except in synchronous mode, where they read for themselves. Nothing is
 * connected before setParent has brought a context and enable has switched the track on. New
 * contents only mark what is known as stale, and the next connect or synchronous fetch throws it
 * away. Backward play is kept in mirrored time, so that caches, played part and context count
 * upward either way.
 */
#include "sound.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "handler.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/service_role.h"
#include "host/sound_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_properties.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/time_bases.h"
#include "kinemo/track_properties.h"
#include "kinemo/tracks.h"
#include "render.h"
#include "shared/loudspeakers.h"

OSErr Sound::send(OSType messageClass, OSType message, std::uint32_t flags, void* value,
                  const AudioContextElement* element) const {
  // Without a context this succeeds and does nothing. The settings stay in their members, and
  // setParent sends them once there is one.
  return context_ ? KMAudioContextSendMessage(context_, messageClass, message, flags, nullptr, element, value)
                  : OSErr{noErr};
}

namespace {

// The unit in which coded frames are numbered: movie frame 4800 lies in coded frame 3, which
// begins at 4608.
constexpr std::int64_t samplesInFrame = 1536;

double secondsOf(const TimeRecord& time) {
  // A value of 900 at a scale of 600 gives 1.5, and times before 0 count as 0. The scale must not
  // be 0.
  return std::max(static_cast<double>(time.value) / time.scale, 0.0);
}

// A movie that follows others rests where one of them does, also in the middle of a loop.
void endWithMasters(TimeBase base, bool goesBack, AudioPlayedPart* part) {
  for (TimeBase master = base; (master = GetTimeBaseMasterTimeBase(master));) {
    // A master that repeats or turns round has no end at which the others would rest.
    if (GetTimeBaseFlags(master) & (timeBaseLoops | timeBaseTurnsRound)) continue;
    TimeRecord first{}, last{};
    GetTimeBaseStartTime(master, 0, &first);
    GetTimeBaseStopTime(master, 0, &last);
    ConvertTime(&first, base);
    ConvertTime(&last, base);
    // After the conversion the start may lie behind the end, so the two are compared without
    // regard to their order.
    const double a = secondsOf(first), b = secondsOf(last);
    // Only the end that play runs towards is moved: the lower one when it goes back, else the
    // upper one. With a part from 0 to 10 and a master from 0 to 6, forward play gets 0 to 6. The
    // part may become empty but never reversed, and it no longer loops, since it rests there.
    if (goesBack && std::min(a, b) > part->start) {
      *part = {std::min(std::min(a, b), part->end), part->end, false};
    } else if (!goesBack && std::max(a, b) < part->end) {
      *part = {part->start, std::max(std::max(a, b), part->start), false};
    }
  }
}

}  // namespace

// --- The context

OSErr Sound::setParent(KMAudioContext parent) {
  // The old context goes first in any case, so a null parent needs nothing more.
  leaveContext();
  if (!parent || !handler_.display.track) return noErr;
  track_ = handler_.display.track;
  const OSErr error = PrivateAllocateTrackAudioSubContext(track_, 0, &context_);
  if (error != noErr) {
    context_ = nullptr;
    return error;
  }
  // tellPart sends only what differs from part_, and the new context has not heard of any part
  // yet.
  part_.reset();
  setVolume(GetTrackVolume(track_));
  dropError("levels read 0 without it", setMetered(isMetered));
  connect();
  readAhead();  // the context does not know yet which part plays
  return noErr;
}

void Sound::leaveContext() {
  // The suppliers hold a pointer to this object, so they are taken back before the context is let
  // go.
  disconnect();
  if (!context_) return;
  KMAudioContext const context = std::exchange(context_, nullptr);
  // A track that is just going has left its movie, and does not take it back.
  if (GetTrackMovie(track_)) {
    PrivateReleaseTrackAudioSubContext(track_, 0, context);
  } else {
    KMAudioContextRelease(context);
  }
}

bool Sound::isUsed() const {
  const bool isPreview = GetMoviePreviewMode(GetTrackMovie(track_));
  // In synchronous mode the usage flags do not matter. Otherwise the flag that counts depends on
  // whether the movie shows its preview.
  return isSynchronous_ || GetTrackUsage(track_) & (isPreview ? trackInPreview : trackInMovie);
}

// May be called again at any time: it does nothing when all is connected and fresh. readAheadFrom
// relies on this to notice a changed track usage, a decoder that came late, or stale sound.
void Sound::connect() {
  assert(!IsServiceThread());
  if (!context_ || !isOn_) return;
  if (!isUsed()) return disconnect();
  if (source.mayHaveDecoderNow()) {
    source.changed();
    isStale_ = true;
  }
  // Disconnecting comes before the caches are emptied, and it also clears isConnected_, so that
  // the code below hands over format and suppliers anew.
  if (std::exchange(isStale_, false)) {
    disconnect();
    forget();
    if (frames_) frames_->forget();
  }
  if (isConnected_) return;
  if (hasFrames()) {
    if (!frames_) frames_ = std::make_unique<SoundCache<std::uint8_t>>(1);
    AudioFrameSupplier supplier{sizeof supplier, 0, supplyFrame, this};
    isConnected_ = send(audioSettings, audioFrameSupply, setsAudioValue, &supplier) == noErr;
  }
  const std::uint32_t channels = source.channels();
  // Without channels there are no samples to supply, but the coded frames may be connected already
  // and stay so.
  if (channels == 0) return;
  const std::vector<std::uint8_t>& own = layout.empty() ? source.layout() : layout;
  const AudioChannelLayout usual = usualLayout(channels);
  AudioChannelFormat format{};
  format.inputRate = source.sampleRate();
  format.inputLayout = own.empty() ? &usual : reinterpret_cast<const AudioChannelLayout*>(own.data());
  // The context may fetch frames already.
  if (send(audioSettings, audioChannelFormat, setsAudioValue, &format) != noErr) return disconnect();
  // The caches have to exist before the supplier is handed over, because supply uses them without
  // asking. Both are made together and have the same number of channels.
  if (!cache_ || cache_->channels() != channels) {
    beginning_ = std::make_unique<SoundCache<float>>(channels);
    cache_ = std::make_unique<SoundCache<float>>(channels);
  }
  AudioSupplier supplier{sizeof supplier, 0, supply, this};
  if (send(audioSettings, audioSupply, setsAudioValue, &supplier) != noErr) return disconnect();
  isConnected_ = true;
}

void Sound::enable(bool isOn) {
  isOn_ = isOn;
  if (isOn) {
    // The direction is settled first, because a turn empties the caches that readAhead then fills.
    turnRound(handler_.display.rate);
    connect();
    readAhead();
  } else {
    disconnect();
  }
}

// Whether sound is heard from the same loudspeakers when it comes through the channels of another layout.
static bool isKeptBy(const AudioChannelLayout& wide, std::uint32_t wideChannels,
                     const AudioChannelLayout& layout, std::uint32_t channels) {
  constexpr std::uint32_t count = 18;
  constexpr AudioChannelLayout loudspeakers{audioLayoutByBitmap, (1u << count) - 1, 0};
  // The gains lie in rows, one for each output, with a column for each input.
  const std::vector<float> alone = AudioMixingGains(&layout, channels, &loudspeakers, count),
                           joined = AudioMixingGains(&layout, channels, &wide, wideChannels),
                           heard = AudioMixingGains(&wide, wideChannels, &loudspeakers, count);
  // Multiplies the two mixes and compares the product with the direct one. With 2 channels, i = 5
  // is loudspeaker 2 and channel 1: the sum runs over all ways from that channel through the wide
  // layout to that loudspeaker.
  for (std::uint32_t i = 0; i < count * channels; ++i) {
    float gain = 0;
    for (std::uint32_t each = 0; each < wideChannels; ++each)
      gain += heard[i / channels * wideChannels + each] * joined[each * channels + i % channels];
    if (std::abs(gain - alone[i]) > 0.001f) return false;
  }
  return true;
}

// The track gets the layout with more channels, or else that of the clip that comes first.
bool Sound::canJoin(Sound& other) {
  const std::uint32_t channels = source.format().channelsPerFrame,
                      others = other.source.format().channelsPerFrame;
  // With so many channels only their number is compared, not their places.
  if (std::max(channels, others) > mostSoundChannels) return channels == others;
  const AudioChannelLayout usual = usualLayout(channels), usualOther = usualLayout(others);
  const auto used = [](Sound& sound, const AudioChannelLayout& usualOne) -> const AudioChannelLayout& {
    const std::vector<std::uint8_t>& own = sound.layout.empty() ? sound.source.layout() : sound.layout;
    return own.empty() ? usualOne : *reinterpret_cast<const AudioChannelLayout*>(own.data());
  };
  const AudioChannelLayout &places = used(*this, usual), &otherPlaces = used(other, usualOther);
  // The layout with fewer channels has to be kept by the wider one: with 2 here and 6 there, only
  // the second line is tested. With equal numbers each has to keep the other.
  return (channels < others || isKeptBy(places, channels, otherPlaces, others)) &&
         (others < channels || isKeptBy(otherPlaces, others, places, channels));
}

bool Sound::hasNewFormat() {
  if (handler_.kind->type != 'soun') return false;
  const AudioStreamBasicDescription format = source.format();
  const std::vector<std::uint8_t>& used = layout.empty() ? source.layout() : layout;
  // The layout compared is the one in use, so a client's own layout counts before that of the
  // source. A difference is remembered at once, and the next call returns false unless something
  // changes again.
  if (format.sampleRate == rate_ && format.channelsPerFrame == channels_ && used == usedLayout_) return false;
  rate_ = format.sampleRate;
  channels_ = format.channelsPerFrame;
  usedLayout_ = used;
  return true;
}

void soundFormatHasChanged(Movie movie) {
  const std::uint8_t hasChanged = 1;
  if (movie) KMSetMovieProperty(movie, 'audi', 'afch', sizeof hasChanged, &hasChanged);
}

// Nobody fetches sound any more when this returns.
void Sound::disconnect() {
  assert(!IsServiceThread());
  AudioSupplier none{};
  AudioFrameSupplier noFrames{};
  // Both suppliers are replaced by empty ones, whichever was set, and a second call does nothing.
  if (!std::exchange(isConnected_, false)) return;
  dropError("a context that is gone asks nobody", send(audioSettings, audioSupply, setsAudioValue, &none));
  dropError("a context that is gone asks nobody",
            send(audioSettings, audioFrameSupply, setsAudioValue, &noFrames));
}

// --- Levels

OSErr Sound::setMetered(bool isOn) {
  constexpr AudioContextElement ownChannels{sizeof ownChannels, 5, 1, 0};
  // The wish is kept even when sending fails, and setParent repeats it for the next context.
  std::uint8_t value = isMetered = isOn;
  return send(audioSettings, audioIsMetered, setsAudioValue, &value, &ownChannels);
}

void Sound::setVolume(std::int16_t volume) {
  constexpr std::int16_t full = 255;
  // 255 counts as full, where the division would give only 0.996. Otherwise 128 gives 0.5, and
  // negative volumes are silent.
  volume_ = volume == full ? 1 : static_cast<float>(std::max<std::int16_t>(volume, 0)) / 256;
  tellLevels();
}

void Sound::tellLevels() {
  // A balance of -128 becomes -0.5, and what lies beyond 256 on either side is held at the end of
  // the range.
  float volume = volume_ * gain, balance = std::clamp(handler_.balance / 256.0f, -1.0f, 1.0f);
  float lowTones = bass / 32.0f, highTones = treble / 32.0f;
  std::uint8_t mute = isMute;
  const auto tell = [&](OSType level, void* value) {
    dropError("a context that does not know a level does without it",
              send(audioLevels, level, setsAudioValue, value));
  };
  tell(audioVolume, &volume);
  tell(audioBalance, &balance);
  tell(audioMute, &mute);
  tell(audioBass, &lowTones);
  tell(audioTreble, &highTones);
}

// What was read ahead has silence where data is missing.
void Sound::setSynchronous(bool isOn) {
  // A mark that is already set has to survive a call that changes nothing, hence the "or".
  isStale_ |= isOn != isSynchronous_;
  isSynchronous_ = isOn;
}

// --- Reading ahead

void Sound::forget() {
  assert(!IsServiceThread());
  // The two caches are made together, so one test does for both.
  if (!cache_) return;
  cache_->forget();
  beginning_->forget();
}

void Sound::tellPart() {
  const TimeBase base = GetMovieTimeBase(GetTrackMovie(track_));
  if (!base) return;
  TimeRecord start{}, end{};
  GetTimeBaseStartTime(base, 0, &start);
  GetTimeBaseStopTime(base, 0, &end);
  if (start.scale <= 0 || end.scale <= 0) return;
  // A movie that turns round at its ends does not count as a loop here, even if the other flag is
  // set too.
  const bool loops = (GetTimeBaseFlags(base) & (timeBaseLoops | timeBaseTurnsRound)) == timeBaseLoops;
  AudioPlayedPart part{secondsOf(start), secondsOf(end), loops};
  endWithMasters(base, goesBack_, &part);
  // Mirrored like the frames: a part from 2 to 5 becomes -5 to -2, and its start is again what is
  // heard first.
  if (goesBack_) part = {-part.end, -part.start, part.loops};
  // Remembered only when the context took it, so a failed message is tried again at the next call.
  if (part_ != part && send(audioSettings, audioPlayedPart, setsAudioValue, &part) == noErr) part_ = part;
}

// The sound that is fetched always goes forward: backward its frames count from below 0 up.
FoundSound Sound::read(std::int64_t first, std::uint32_t frames, float* const* channels) {
  if (!goesBack_) return source.read(first, frames, false, channels);
  // Frame f of the mirrored time is frame -f - 1 of the media. For 480 frames from -480 on, media
  // frames 0 to 479 are read and then reversed, so 479 is heard first.
  const FoundSound found = source.read(-first - frames, frames, false, channels);
  for (std::uint32_t i = 0; i < cache_->channels(); ++i) std::reverse(channels[i], channels[i] + frames);
  return found;
}

void Sound::readAheadFrom(std::int64_t movieFrame) {
  assert(!IsServiceThread());
  secondsAhead_ = 1;  // who reads nothing is in no hurry
  connect();
  if (!isConnected_ || isSynchronous_) return;
  if (hasFrames()) {
    // This cache counts bytes, with one coded frame to a chunk. The position is therefore a frame
    // number times the chunk size, and the callback divides by it again.
    frames_->fillFrom(movieFrame / samplesInFrame * frames_->chunkSize,
                      [this](std::int64_t first, std::uint32_t size, std::uint8_t* const* bytes) {
                        return readFrame(first / size, *bytes);
                      });
  }
  if (source.channels() == 0) return;
  tellPart();
  const auto read = [this](auto... stretch) { return this->read(stretch...); };
  const std::int64_t frame = goesBack_ ? -movieFrame : movieFrame;
  // More data has arrived since the last time, so gaps may be filled now. What lies at least a
  // quarter of a second ahead is read again, the rest is kept.
  if (const int times = handler_.data().timesGrown(); std::exchange(timesGrown_, times) != times) {
    cache_->forgetFrom(frame + std::llround(source.sampleRate() / 4));  // the device needs what comes next
    beginning_->forget();
  }
  // At double speed, a second of sound lasts only half a second. The lower bound keeps the
  // division below from failing at rest, when preroll comes here with a rate of 0.
  const double speed = std::max(std::abs(handler_.display.rate / 65536.0), 0.01);
  secondsAhead_ = static_cast<double>(cache_->fillFrom(frame, read)) / source.sampleRate() / speed;
  if (part_ && part_->loops) beginning_->fillFrom(std::llround(part_->start * source.sampleRate()), read);
}

// At rest nothing is heard, and whoever starts has it read ahead anyway.
void Sound::readAhead() {
  const Track track = handler_.display.track;
  if (!context_ || !track || handler_.display.rate == 0) return;
  TimeRecord now{};
  GetMovieTime(GetTrackMovie(track), &now);
  if (now.scale > 0)
    readAheadFrom(std::llround(static_cast<double>(now.value) / now.scale * source.frameRate()));
}

void Sound::preroll(TimeValue time, Fixed rate) {
  const Display& display = handler_.display;
  const std::int64_t frame =
      std::llround(static_cast<double>(time) / display.movieScale * source.frameRate());
  // At rest the main cache is free to be turned and filled for the new place. While the movie
  // plays, the place goes to beginning_ instead, unless a loop needs that for its own start.
  if (display.rate == 0) {
    turnRound(rate);
    readAheadFrom(frame);
  } else if (isConnected_ && !isSynchronous_ && cache_ && !(part_ && part_->loops)) {
    // What is heard meanwhile keeps its room.
    beginning_->fillFrom(goesBack_ ? -frame : frame, [this](auto... stretch) { return read(stretch...); });
  }
}

void Sound::turnRound(Fixed rate) {
  // A rate of 0 has no direction, so the last one stays. After a real turn the same frame number
  // means another place in the media, and nothing that was cached can be kept.
  if (rate == 0 || (rate < 0) == goesBack_) return;
  goesBack_ = rate < 0;
  forget();
}

void Sound::rateChanged(Fixed rate) {
  turnRound(rate);
  readAhead();
}

void Sound::contentsChanged() {
  source.changed();
  // Only marked here: readAhead does nothing at rest, and the mark then waits for the next
  // connect.
  isStale_ = true;
  readAhead();
}

// A track that is off tells it, too: there may be no other.
void Sound::partChanged() {
  if (!context_ || isSynchronous_) return;
  if (!isOn_) {
    const Fixed rate = GetMovieEffectiveRate(GetTrackMovie(track_));
    if (rate == 0) return;  // it has not heard which way the movie went last, and those that are on have
    // The direction decides whether tellPart mirrors the part, so it has to be known before.
    turnRound(rate);
  }
  tellPart();
  readAhead();
}

void Sound::task(TimeValue time) {
  const Display& display = handler_.display;
  if (context_ && display.rate != 0)
    readAheadFrom(std::llround(static_cast<double>(time) / display.movieScale * source.frameRate()));
  if (!display.idleManager) return;
  if (!context_ || display.rate == 0) {
    KMIdleManagerSetNextIdleTimeNever(display.idleManager);
  } else {
    // Only a part of what is there goes by meanwhile.
    const double wait = std::clamp(secondsAhead_ / 4, 0.02, 0.25);
    // With 0.4 seconds ahead the next call comes after 100 thousandths of a second. The limits are
    // 20 and 250.
    KMIdleManagerSetNextIdleTimeDelta(display.idleManager, static_cast<TimeValue>(wait * 1000), 1000);
  }
}

// --- Handing it on

std::int32_t Sound::supply(Word reference, std::uint32_t* flags, const AudioTimeStamp* time, std::uint32_t,
                           std::uint32_t frames, AudioBufferList* buffers) {
  auto& sound = *reference.to<Sound*>();
  SoundCache<float>& cache = *sound.cache_;
  constexpr std::uint32_t mostChannels = 64;
  float* channels[mostChannels];
  // The channel count has to match the cache, and the second test keeps the loop below within its
  // array.
  if (buffers->count != cache.channels() || buffers->count > mostChannels) return paramErr;
  for (std::uint32_t i = 0; i < buffers->count; ++i)
    channels[i] = static_cast<float*>(buffers->buffers[i].data);
  const auto first = static_cast<std::int64_t>(time->sampleTime);
  if (sound.isSynchronous_) {
    if (std::exchange(sound.isStale_, false)) cache.forget();
    const auto read = [&sound](std::int64_t from, std::uint32_t count, float* const* to) {
      return sound.source.read(from, count, true, to);
    };
    for (std::int64_t at = first; at < first + frames; at += cache.chunkSize) cache.fillAt(at, read);
    // The steps begin at first, not at the start of a chunk, so the last one may stop short of the
    // chunk that holds the final frame.
    cache.fillAt(first + frames - 1, read);
  }
  auto found = cache.copy(first, frames, channels);
  if (found == FoundSound::nothing && sound.isSynchronous_) {
    found = sound.source.read(first, frames, true, channels);  // only what lies soon after may be missing
  } else if (found == FoundSound::nothing) {
    // At the start of a loop, or after a jump to a prerolled place, the main cache may not have
    // these frames yet.
    found = sound.beginning_->copy(first, frames, channels);
  }
  // Missing sound is both silent and late, while real silence is only silent. The call itself
  // succeeds in either case.
  if (found != FoundSound::sound)
    *flags |= audioIsSilent | (found == FoundSound::nothing ? std::uint32_t{audioIsLate} : 0);
  return noErr;
}

// --- Frames for the wire. Two bytes before each say how long it is.

FoundSound Sound::readFrame(std::int64_t number, std::uint8_t* bytes) {
  const Display& display = handler_.display;
  const double time = static_cast<double>(number * samplesInFrame) * display.movieScale / source.frameRate();
  // A length of 0 stands until a whole frame is there, so each early return leaves an empty one.
  std::fill_n(bytes, 2, std::uint8_t{0});
  if (number < 0 || time > INT32_MAX || !display.track) return FoundSound::silence;
  // The middle of the frame, so that rounding does not lead to a neighbour.
  const double half = samplesInFrame / 2.0 * display.movieScale / source.frameRate();
  // With 48000 frames a second and a movie scale of 600, frame 10 begins at 192 and its half is
  // 9.6, so 201 is looked up. The next frame begins only at 211.2.
  const ShownSample shown = shownSampleAt(&handler_, static_cast<TimeValue>(time + half));
  if (shown.number == 0) return FoundSound::silence;
  OwnedHandle description, data;
  const OSErr error = readSample(&handler_, shown.number, description.out(), data.out(), false);
  // Data that is still on its way is told apart from a failure, which counts as silence.
  if (error != noErr) return error == dataStillArriving ? FoundSound::nothing : FoundSound::silence;
  const Size size = QRMemGetHandleSize(data);
  if (size + 2 > static_cast<Size>(frames_->chunkSize)) return FoundSound::silence;
  // The high byte comes first: a size of 1792 is written as 7 and 0, and supplyFrame puts it
  // together again.
  bytes[0] = static_cast<std::uint8_t>(size >> 8);
  bytes[1] = static_cast<std::uint8_t>(size);
  std::copy_n(*Handle(data), size, reinterpret_cast<char*>(bytes + 2));
  return FoundSound::sound;
}

void Sound::supplyFrame(Word reference, std::int64_t number, void* frame, std::uint32_t* size) {
  SoundCache<std::uint8_t>& frames = *reference.to<Sound*>()->frames_;
  std::uint8_t bytes[frames.chunkSize];
  std::uint8_t* const to = bytes;
  const auto found = frames.copy(number * frames.chunkSize, frames.chunkSize, &to);
  const std::uint32_t length = bytes[0] << 8 | bytes[1];
  // The size comes in as the room there is and goes out as the length. A frame that is missing or
  // too long for the room gives 0, and nothing is copied.
  const bool isThere = found == FoundSound::sound && length <= *size;
  *size = isThere ? length : 0;
  std::copy_n(bytes + 2, *size, static_cast<std::uint8_t*>(frame));
}
