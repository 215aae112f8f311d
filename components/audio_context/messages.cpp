// The values that a context answers and takes.
#include <algorithm>
#include <cstring>

#include "context.h"
#include "host/clock.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/messages.h"
#include "kinemo/own_plug_ins/audio_messages.h"

namespace {

constexpr std::uint32_t floats = audioIsFloat | audioIsPacked | audioIsNativeEndian;

// The place is untyped and may lie at any address, so the bytes are copied rather than assigned.
// It must have room for exactly this type.
template <typename Value>
OSErr write(void* to, const Value& value) {
  std::memcpy(to, &value, sizeof value);
  return noErr;
}
template <typename Value>
Value valueAt(const void* from) {
  Value value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

// --- Answers

// The clock that the sound follows; it stays the context's.
OSErr getClock(AudioContext* context, void* to) {
  // Opened when first asked for and kept, so later calls give the same instance. If it cannot be
  // opened, the property counts as absent and the next call tries again.
  if (!context->clock) {
    context->clock.reset(OpenDefaultComponent('clok', 'micr'));
    const Word sound(&context->tree->soundClock());
    if (context->clock) KMSetComponentProperty(context->clock, 'clok', 'soun', sizeof sound, &sound);
  }
  return context->clock ? write(to, ComponentInstance{context->clock}) : OSErr{noSuchProperty};
}

AudioStreamBasicDescription formatOf(const SoundTree& tree) {
  const std::uint32_t channels = tree.channels();
  // Interleaved floats of 32 bits, one frame to a packet: with 2 channels both a packet and a
  // frame have 8 bytes.
  return {tree.sampleRate(), 'lpcm', floats, 4 * channels, 1, 4 * channels, channels, 32, 0};
}

OSErr getLayout(AudioContext* context, void* to) {
  const std::vector<std::uint8_t> layout = context->tree->layoutFor(context->channel);
  // The length depends on the layout, so `to` must have room for its descriptions too.
  std::memcpy(to, layout.data(), layout.size());
  return noErr;
}

// Every channel of the device gets a place, or all get their own ones again.
OSErr setOutputLayout(AudioContext* context, const AudioChannelLayout* layout) {
  // NULL skips the check and takes the layout away again. The copy is needed because the caller's
  // layout need not outlast the call.
  if (layout && countChannels(layout) != context->tree->channels()) return paramErr;
  return context->tree->change([&] {
    context->channel.outputLayout = layout ? copyOfLayout(*layout) : std::vector<std::uint8_t>{};
    return noErr;
  });
}

OSErr getDeviceName(const SoundTree& tree, void* to) {
  const MRStringRef name = tree.deviceName();
  return name ? write(to, name) : OSErr{noSuchProperty};
}

bool concernsDevice(const AudioContextElement* element) {
  constexpr std::uint32_t meters = 5;
  // Only the scope of the meters with an element other than 0 means the movie; no element at all
  // means the device.
  return !element || element->scope != meters || element->element == 0;
}

OSErr getLevels(AudioContext* context, const AudioContextElement* element, bool wantsPeaks, void* to) {
  return context->tree->read([&] {
    const Channel& channel = context->channel;
    // Without levels of the device those of the channel answer, and without either each channel
    // reads as silent. None of this is an error for the client.
    const auto& levels =
        concernsDevice(element) && channel.deviceLevels ? channel.deviceLevels : channel.levels;
    if (!levels) {
      writeSilentLevels(to);
    } else if (wantsPeaks) {
      levels->writePeaks(to);
    } else {
      levels->writeAverages(to);
    }
    return noErr;
  });
}

OSErr getValue(AudioContext* context, OSType value, const AudioContextElement* element, void* to) {
  SoundTree& tree = *context->tree;
  switch (value) {
    case audioDeviceRuns:
      return write(to, std::uint8_t{!tree.waitsForDevice()});
    case audioClock:
      return getClock(context, to);
    case audioDeviceName:
      return getDeviceName(tree, to);
    case audioTimesLate:
      return write(to, tree.lateCount());
    case audioSampleRate:
      return write(to, tree.sampleRate());
    case audioStreamFormat:
      return write(to, formatOf(tree));
    case audioOutputLayout:
      return getLayout(context, to);
    case audioDeviceIsNew:
      return tree.read([&] { return write(to, std::uint8_t{context->channel.deviceIsNew}); });
    // Only a tree without a device lets the client fetch the sound through `render`. The pointer
    // in the answer does not hold the tree, so it is good only as long as some context of the tree
    // is there.
    case audioSupply:
      if (tree.hasDevice()) return noSuchProperty;
      return write(to, AudioSupplier{sizeof(AudioSupplier), 0, SoundTree::render, context->tree.get()});
    case audioInsert:
      return tree.read([&] {
        // Without an insert the client gets an empty record, not an error.
        return write(to, context->channel.insert ? context->channel.insert->record() : AudioInsert{});
      });
    case audioAverages:
      return getLevels(context, element, false, to);
    case audioPeaks:
      return getLevels(context, element, true, to);
    default:
      return noSuchProperty;
  }
}

// --- Settings

// Where a movie is now, for a change that counts from now on.
void bringUpToDate(Channel* movie, const SoundTree& tree) {
  // Runs within tree->change, and so takes the rate from the variant for that.
  const double clock = tree.clock(), rate = tree.sampleRateLocked();
  Transport& transport = movie->transport;
  // Microseconds become frames: 500,000 at a rate of 44,100 are 22,050 frames, and at speed 2 the
  // movie has gone on by 44,100. A movie that rests keeps its time, and so does one whose clock
  // has not moved on.
  const double passed = (clock - transport.clock) * rate / 1e6;
  if (!movie->plays || passed <= 0) return;
  transport.time = inFirstRound(movie->part, rate, transport.time + passed * movie->speed);
  transport.clock = clock;
}

// The nearest place in a part, in frames.
double movedInto(const AudioPlayedPart& part, double sampleRate, double time) {
  // A part can have its end before its start. std::clamp needs bounds in order, so such a part
  // shrinks to its start.
  return std::clamp(time, part.start * sampleRate, std::max(part.start, part.end) * sampleRate);
}

// What the device has got ahead was mixed at the old speed, so the sound is at another place than the movie.
void setSpeed(AudioContext* context, float speed) {
  Channel& channel = context->channel;
  // Written this way round so that NaN ends up at 1 too, like 0 and negative speeds.
  if (!(speed > 0)) speed = 1;
  if (speed == channel.speed) return;
  // Has to come before the new speed is stored, as the time that has passed was played at the old
  // one.
  bringUpToDate(&channel, *context->tree);
  // At its end the movie rests, and goes on from there when that moves.
  channel.transport.time = movedInto(channel.part, context->tree->sampleRateLocked(), channel.transport.time);
  channel.speed = speed;
  // The count goes up whenever the transport is set anew instead of running on.
  ++channel.transport.count;
}

// All tracks of a movie say the same. A movie that is outside the new part goes to the nearest end of that.
void setPart(AudioContext* context, const AudioPlayedPart& part) {
  Channel& track = context->channel;
  // Below the root stands the movie, and below that the track. A channel whose parent has a parent
  // is a track, and the part belongs to the one above it; otherwise the channel itself is meant.
  Channel& movie = track.parent && track.parent->parent ? *track.parent : track;
  // The first track makes the change; the same part from the others ends here and does not disturb
  // the transport again.
  if (movie.part == part) return;
  if (goesBack(movie.part) != goesBack(part)) {
    // It turned round at the time that it told last.
    movie.part = part;
    // Backwards, time runs on the negative side: frame 1000 becomes -1000, which is the same
    // place.
    movie.transport.time = -movie.transport.time;
    ++movie.transport.count;
    return;
  }
  // Counts the time up to now within the old part, before the new one replaces it.
  bringUpToDate(&movie, *context->tree);
  const double rate = context->tree->sampleRateLocked();
  // A movie at second 8 of a part from 0 to 10 goes to second 5 when the part becomes 0 to 5. If
  // the new part is 0 to 20, both times are equal and the sound runs on without a break.
  const double old = movedInto(movie.part, rate, movie.transport.time), time = movedInto(part, rate, old);
  movie.part = part;
  if (!movie.plays || time == old) return;
  movie.transport.time = time;
  ++movie.transport.count;
}

// The client hears of the old one's end when nothing is locked any more.
OSErr setInsert(AudioContext* context, std::shared_ptr<Insert> Channel::*place, const void* from) {
  std::shared_ptr<Insert> insert;
  const AudioInsert record = from ? valueAt<AudioInsert>(from) : AudioInsert{};
  // No record, or one without a process function, leaves `insert` empty and so removes the present
  // one. The new insert is made before the change, which keeps the client's reset callback out of
  // it as well.
  if (record.process) insert = std::make_shared<Insert>(record, context->tree->sampleRate());
  return context->tree->change([&] {
    std::swap(context->channel.*place, insert);
    return noErr;
  });
}

// What a movie or a track sounds like when it comes in. The root of a client's tree takes the client's
// format.
OSErr setFormat(AudioContext* context, const AudioChannelFormat& format) {
  if (!context->parent) {
    // A rate of 0 or a missing layout leaves the present one. When the device refuses the rate,
    // the layout is not touched.
    if (format.outputRate != 0) {
      const OSErr error = context->tree->setSampleRate(format.outputRate);
      if (error != noErr) return error;
    }
    if (format.outputLayout) context->tree->setLayout(*format.outputLayout);
    return noErr;
  }
  return context->tree->change([&] {
    Channel& channel = context->channel;
    if (format.inputRate != 0) channel.sampleRate = format.inputRate;
    // Copied, as the layout is the caller's.
    if (format.inputLayout) channel.layout = copyOfLayout(*format.inputLayout);
    return noErr;
  });
}

OSErr setMetering(AudioContext* context, const AudioContextElement* element, bool isOn) {
  return context->tree->change([&] {
    // The old levels go whether metering is switched on or off, so nothing from an earlier
    // measurement is told later.
    Channel& channel = context->channel;
    (concernsDevice(element) ? channel.metersDevice : channel.metersMovie) = isOn;
    (concernsDevice(element) ? channel.deviceLevels : channel.levels).reset();
    return noErr;
  });
}

OSErr setValue(AudioContext* context, OSType value, const AudioContextElement* element, void* from) {
  SoundTree& tree = *context->tree;
  Channel& channel = context->channel;
  // Refuses a missing value before anything reads it, and then runs the assignment within the
  // tree's change, as the channel's fields are shared with the sound.
  const auto set = [&](auto apply) {
    if (!from) return OSErr{paramErr};
    return tree.change([&] {
      apply();
      return noErr;
    });
  };
  switch (value) {
    case audioSpeed:
      return set([&] { setSpeed(context, valueAt<float>(from)); });
    case audioVolume:
      return set([&] { channel.volume = valueAt<float>(from); });
    case audioMute:
      return set([&] { channel.isMute = valueAt<std::uint8_t>(from) != 0; });
    case audioBalance:
      return set([&] { channel.balance = valueAt<float>(from); });
    case audioBass:
      return set([&] { channel.bass = valueAt<float>(from); });
    case audioTreble:
      return set([&] { channel.treble = valueAt<float>(from); });
    case audioSupply:
      return set([&] { channel.supplier = valueAt<AudioSupplier>(from); });
    case audioPlayedPart:
      return set([&] { setPart(context, valueAt<AudioPlayedPart>(from)); });
    case audioFrameSupply:
      return set([&] { channel.frames = valueAt<AudioFrameSupplier>(from); });
    case audioPassesFrames:
      if (!from) return paramErr;
      // A child switches its own channel and can be refused. At the root only switching on does
      // something: it makes the tree exclusive.
      if (context->parent) return tree.sendFrames(&channel, valueAt<std::uint8_t>(from) != 0);
      if (valueAt<std::uint8_t>(from) != 0) tree.makeExclusive();
      return noErr;
    case audioDeviceIsNew:
      // The value is not looked at: to set this at all means that the client has taken note of the
      // new device.
      return tree.change([&] {
        channel.deviceIsNew = false;
        return noErr;
      });
    case audioChannelFormat:
      return from ? setFormat(context, valueAt<AudioChannelFormat>(from)) : OSErr{paramErr};
    case audioOutputLayout:
      // NULL is passed on here on purpose; it gives all channels their own places again.
      return setOutputLayout(context, static_cast<const AudioChannelLayout*>(from));
    case audioSampleRate:
      return from ? tree.setSampleRate(valueAt<double>(from)) : OSErr{paramErr};
    case audioIsMetered:
      return from ? setMetering(context, element, valueAt<std::uint8_t>(from) != 0) : OSErr{paramErr};
    case audioNewInsert:
      return setInsert(context, &Channel::insert, from);
    case audioAnalyzer:
      return setInsert(context, &Channel::analyzer, from);
    case audioAddsListener:
      // Both listener calls take a missing value as nothing to do, not as an error.
      if (from) tree.addListener(valueAt<AudioContextListener>(from));
      return noErr;
    case audioRemovesListener:
      if (from) tree.removeListener(valueAt<AudioContextListener>(from));
      return noErr;
    case audioPitch:
      return noSuchProperty;  // the pitch follows the speed
    default:
      // Unlike getValue, which refuses what it does not know, a setting without effect is
      // accepted, so that a client can go on.
      return noErr;  // what makes no difference here
  }
}

template <typename Value>
OSErr read(ComponentMessage message, OSType name, OSType type, Value* value) {
  return GetNamedComponentMessageParameter(message, 0, name, type, sizeof *value, value, nullptr, nullptr, 0);
}

}  // namespace

// Takes the parameters out of the message, each step only if those before it succeeded, and then
// reads or sets one value. Every path ends in the reply, so the sender hears of a bad parameter in
// the same way as of a refused value.
OSErr answerMessage(AudioContext* context, ComponentMessage message, Word) {
  OSType messageClass = 0, value = 0;
  std::uint32_t flags = 0;
  void* data = nullptr;
  const AudioContextElement* element = nullptr;
  OSErr error = GetComponentMessageClassAndID(message, &messageClass, &value);
  if (error == noErr) error = read(message, audioMessageFlags, 'ui32', &flags);
  if (error == noErr) error = read(message, audioMessageData, 'opaq', &data);
  if (error == noErr) error = read(message, audioMessageElement, 'opaq', &element);
  if (error == noErr && messageClass != audioSettings && messageClass != audioLevels) error = noSuchProperty;
  if (error == noErr && flags & getsAudioValue) {
    // An answer needs a place to go to. For a setting NULL goes through, because for some values,
    // such as the insert or the output layout, it means to remove what is there.
    error = data ? getValue(context, value, element, data) : OSErr{paramErr};
  } else if (error == noErr) {
    error = setValue(context, value, element, data);
  }
  return ReplyComponentMessage(message, 0, error);
}
