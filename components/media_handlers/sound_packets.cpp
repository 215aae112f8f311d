/*
 * Turns compressed packets of a media into float frames at the positions a caller asks for. A read
 * that goes on from the kept frames continues decoding; any other jumps, which resets the
 * converter and looks up a packet early enough. Each step then finds a packet in the sample table,
 * loads its bytes, decodes them and trims or pads the result to the time the table gives it. The
 * decoded frames start at start_ and nextSample_ is the sample to decode next, so these two and
 * the converter must move together.
 */
#include "sound_packets.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "handler.h"
#include "host/sound_samples.h"
#include "kinemo/error_numbers.h"

namespace {

constexpr std::uint32_t someBefore = 20;       // more packets than are needed before the wanted one
// Not 0, so the converter stops asking, and decode can tell the normal end of a packet from a real
// failure.
constexpr std::int32_t packetIsOver = 'over';  // in place of the next one

// Settings that are absent, of no length or unreadable all come back as an empty vector, so
// callers have one case to test.
std::vector<std::uint8_t> settingsOf(SoundDescriptionHandle sound) {
  std::uint32_t size = 0;
  if (KMSoundDescriptionGetPropertyInfo(sound, 'sdes', 'kuki', nullptr, &size, nullptr) != noErr) return {};
  std::vector<std::uint8_t> settings(size);
  if (size == 0 ||
      KMSoundDescriptionGetProperty(sound, 'sdes', 'kuki', size, settings.data(), nullptr) != noErr)
    return {};
  return settings;
}

}  // namespace

std::uint32_t layoutOfPackets(SoundDescriptionHandle sound, const AudioStreamBasicDescription& format) {
  const std::vector<std::uint8_t> settings = settingsOf(sound);
  const AudioFormatInfo info{format, settings.data(), static_cast<std::uint32_t>(settings.size())};
  std::uint32_t size = 0;
  if (settings.empty() || AudioFormatGetPropertyInfo('flst', sizeof info, &info, &size) != 0) return 0;
  std::vector<AudioFormatListItem> formats(size / sizeof(AudioFormatListItem));
  if (formats.empty() || AudioFormatGetProperty('flst', sizeof info, &info, &size, formats.data()) != 0)
    return 0;
  // The list can hold several formats for the same stream; the last one decides.
  return formats.back().layoutTag;
}

std::unique_ptr<SoundPackets> SoundPackets::open(MediaHandler& handler, std::int32_t description,
                                                 SoundDescriptionHandle sound) {
  AudioStreamBasicDescription stored{};
  if (KMSoundDescriptionGetProperty(sound, 'sdes', 'pbsd', sizeof stored, &stored, nullptr) != noErr ||
      stored.format == 'lpcm') {
    return nullptr;
  }
  std::unique_ptr<SoundPackets> packets(new SoundPackets(handler, description, (*sound)->dataRefIndex));
  packets->form_ = handler.samples().packetOf(description);
  // One packet of the output is one interleaved frame: stereo takes 2 * 4 = 8 bytes.
  const std::uint32_t frameSize = stored.channelsPerFrame * std::uint32_t{sizeof(float)};
  packets->format_ = {stored.sampleRate,
                      'lpcm',
                      audioIsFloat | audioIsPacked | audioIsNativeEndian,
                      frameSize,
                      1,
                      frameSize,
                      stored.channelsPerFrame,
                      32,
                      0};
  if (AudioConverterNew(&stored, &packets->format_, &packets->converter_) != 0) return nullptr;
  const std::vector<std::uint8_t> settings = settingsOf(sound);
  if (!settings.empty())
    AudioConverterSetProperty(packets->converter_, 'dmgc', static_cast<std::uint32_t>(settings.size()),
                              settings.data());
  return packets;
}

// --- Where they lie

bool SoundPackets::findPacket(std::int64_t sample, Packet* packet) const {
  const Samples& samples = handler_.samples();
  Run run;
  if (samples.find(sample, &run) != noErr || run.entry.descriptionID != description_) return false;
  // Goes back to the first sample of the packet, as decoding cannot begin inside it. With 1024
  // samples in each, position 2500 lies 452 into its packet, which begins at position 2048.
  const std::int64_t quanta = Samples::quantaOf(run.entry, form_), inPacket = run.position % quanta;
  run.position -= inPacket;
  packet->firstSample = sample - inPacket;
  // The last packet of a table entry can have fewer samples than the others.
  packet->samples = std::min(quanta, run.samplesLeft());
  packet->start = run.entry.firstDecodeTime + run.position * run.entry.decodeDuration;
  packet->end = packet->start + packet->samples * run.entry.decodeDuration;
  packet->offset = run.offset();
  packet->size = run.size(packet->samples);
  return true;
}

// The sample of this description that plays at a time, or the next one; 0 for none.
std::int64_t SoundPackets::sampleAt(std::int64_t mediaTime) const {
  for (const KMSampleTableEntry& entry : handler_.samples().entriesFrom(mediaTime)) {
    if (entry.descriptionID != description_) continue;
    // An entry that begins after the wanted time gives its first sample. For one from 1000 on with
    // 500 samples of duration 1, time 1200 gives its sample 200, and 1600 moves on to the next
    // entry. A duration of 0 counts as 1, to keep the division possible.
    const std::int64_t inEntry = std::max<std::int64_t>(mediaTime - entry.firstDecodeTime, 0) /
                                 std::max<std::int64_t>(entry.decodeDuration, 1);
    if (inEntry < entry.numberOfSamples) return entry.firstSampleNum + inEntry;
  }
  return 0;
}

// At 48000 frames a second and a media scale of 600 a unit has 80 frames; with a stretch of 2 it
// has 40.
double SoundPackets::framesInUnit() const {
  return format_.sampleRate / (handler_.display.mediaScale * stretch);
}

// Rounds from the media's zero and not from packet to packet, so that rounding errors do not add
// up.
std::int64_t SoundPackets::frameAt(std::int64_t mediaTime) const {
  return std::llround(static_cast<double>(mediaTime) * framesInUnit());
}

// --- Decoding

// Begins early enough for the frame.
void SoundPackets::goTo(std::int64_t frame) {
  const double time = static_cast<double>(frame) / framesInUnit();
  // The converter still holds state from the packets before the jump, which would leak into the
  // new place.
  AudioConverterReset(converter_);
  decoded_.clear();
  read_.clear();
  // The division can land just below a whole unit, as 2.9999999999 for 3; the small addition keeps
  // floor from choosing the sample before.
  nextSample_ = sampleAt(static_cast<std::int64_t>(std::floor(time + 1e-6)));
  nextSample_ = handler_.samples().soundStart(nextSample_);
  Packet packet;
  // This is usually before the wanted frame; read drops the surplus once it is decoded.
  if (findPacket(nextSample_, &packet)) start_ = frameAt(packet.start);
}

std::int32_t SoundPackets::feed(AudioConverter*, std::uint32_t* packets, AudioBufferList* data,
                                AudioStreamPacketDescription**, Word self) {
  auto& own = *self.to<SoundPackets*>();
  // The converter asks again when it wants more than one packet gives. The first call hands the
  // packet over, the second ends the round.
  if (std::exchange(own.isFed_, true)) return packetIsOver;
  *packets = 1;
  // Points into read_ without a copy, so read_ must not change until the converter returns.
  data->buffers[0].data = own.packet_.data();
  data->buffers[0].size = static_cast<std::uint32_t>(own.packet_.size());
  return 0;
}

// Adds what the packet becomes. False when the decoder refuses it.
bool SoundPackets::decode(const Packet& packet) {
  constexpr std::uint32_t mostFrames = 4096;
  piece_.resize(std::size_t{mostFrames} * format_.channelsPerFrame);
  // Relies on readPacket having put the whole packet into read_ just before.
  packet_ = std::span(read_).subspan(static_cast<std::size_t>(packet.offset - readFrom_),
                                     static_cast<std::size_t>(packet.size));
  isFed_ = false;
  for (;;) {
    AudioBufferList buffer{1,
                           {{format_.channelsPerFrame, mostFrames * format_.bytesPerFrame, piece_.data()}}};
    std::uint32_t frames = mostFrames;
    const std::int32_t result =
        AudioConverterFillComplexBuffer(converter_, feed, this, &frames, &buffer, nullptr);
    const float* const made = piece_.data();
    // Frames count even when the result is not 0: a packet of 1024 frames comes out together with
    // packetIsOver. One of more than 4096 takes several rounds.
    decoded_.insert(decoded_.end(), made, made + std::size_t{frames} * format_.channelsPerFrame);
    if (result != 0) return result == packetIsOver;
  }
}

// How many bytes from a packet on have others that are worth reading with it. In a film pictures lie between them.
std::int64_t SoundPackets::stretchFrom(const Packet& packet) const {
  constexpr std::int64_t largest = 1 << 15;
  const Samples& samples = handler_.samples();
  std::int64_t size = packet.size;
  Run next;
  for (std::int64_t sample = packet.firstSample + packet.samples;
       samples.find(sample, &next) == noErr && next.entry.descriptionID == description_;
       sample += next.samplesLeft()) {
    const std::int64_t start = next.offset() - packet.offset;
    // Stops at data that lies before what is already covered, or too far away. A gap is read
    // along: after a packet of 400 bytes, a run at 1000 with 3000 bytes makes the stretch 4000.
    if (start < size || start >= largest) break;
    size = start + next.size(next.samplesLeft());
  }
  // A single packet beyond the limit is still read whole.
  return std::min(size, std::max(largest, packet.size));
}

// Packets are small, and reading each by itself would take as long as decoding it.
OSErr SoundPackets::readPacket(const Packet& packet, bool waits) {
  const std::int64_t behindPacket = packet.offset + packet.size;
  const std::int64_t behindRead = readFrom_ + static_cast<std::int64_t>(read_.size());
  if (packet.offset >= readFrom_ && behindPacket <= behindRead) return noErr;
  MediaData& data = handler_.data();
  const auto read = [&](std::int64_t size) {
    read_.resize(static_cast<std::size_t>(size));
    readFrom_ = packet.offset;
    const OSErr error = data.read(dataRef_, packet.offset, read_.data(), static_cast<std::uint32_t>(size));
    // Otherwise the check above would take the buffer for bytes that did arrive.
    if (error != noErr) read_.clear();
    return error;
  };
  const std::int64_t stretch = stretchFrom(packet);
  // Reading ahead is a bonus and does not wait. When the stretch is not complete or fails, the
  // packet alone is tried, and its error is the one that counts.
  if (data.availability(dataRef_, packet.offset, stretch) == noErr && read(stretch) == noErr) return noErr;
  const OSErr error = waits ? data.willCome(dataRef_, packet.offset, packet.size)
                            : data.availability(dataRef_, packet.offset, packet.size);
  return error == noErr ? read(packet.size) : error;
}

// Where a film was cut off, all that follows is missing as well, and can be millions of packets of a single frame.
void SoundPackets::addMissing(Packet* packet) const {
  constexpr double most = 4096;  // frames
  Run run;
  if (handler_.samples().find(packet->firstSample, &run) != noErr) return;
  const std::int64_t length = (packet->end - packet->start) / packet->samples;
  const double frames = static_cast<double>(packet->end - packet->start) * framesInUnit();
  // Packets of 1024 frames are skipped 4 at a time, those of one frame 4096 at a time; a packet of
  // 8192 gives 0 here, which becomes one below.
  const auto packets = static_cast<std::int64_t>(most / std::max(frames, 1.0));
  packet->samples =
      std::clamp(run.samplesLeft(), packet->samples, std::max(packets, std::int64_t{1}) * packet->samples);
  packet->end = packet->start + packet->samples * length;
}

OSErr SoundPackets::decodeNext(bool waits) {
  Packet packet;
  if (!findPacket(nextSample_, &packet)) return noSampleAtTime;
  const OSErr error = readPacket(packet, waits);
  // Leaves nextSample_ alone, so that the next call tries the same packet again. Other errors go
  // on below and become silence.
  if (lacksSound(error, waits)) return error;
  if (error == eofErr) addMissing(&packet);
  // Moves on before decoding, so that a damaged packet is not tried forever.
  nextSample_ = packet.firstSample + packet.samples;
  const std::int64_t before = end();
  if (error == noErr && decode(packet)) {
    fitInto(packet, end() - before);
  } else {
    beSilentUntil(frameAt(packet.end));
  }
  return noErr;
}

// The last packet of a film mostly lasts shorter than what is in it, and a part of another film may follow.
// One before a gap lasts longer.
void SoundPackets::fitInto(const Packet& packet, std::int64_t made) {
  const std::int64_t surplus = made - (frameAt(packet.end) - frameAt(packet.start));
  // Times in the table are whole units, so a difference of about one unit is no reason to cut. At
  // 80 frames a unit, 64 too many are kept, while 524 too many are removed.
  const double rounding = framesInUnit() + 1;
  if (made == 0 || std::abs(static_cast<double>(surplus)) <= rounding) return;
  if (surplus > 0) {
    decoded_.resize(decoded_.size() - static_cast<std::size_t>(surplus) * format_.channelsPerFrame);
  } else {
    beSilentUntil(end() - surplus);
  }
}

// In place of a packet that is damaged or missing.
void SoundPackets::beSilentUntil(std::int64_t frame) {
  constexpr std::int64_t longest = 1 << 16;
  // A gap this long is not stored as zeros; the kept frames become empty and begin behind it.
  if (frame > end() + longest) {
    decoded_.clear();
    start_ = frame;
  } else if (frame > end()) {
    // Counted from start_, where the vector begins; the added floats are 0.
    decoded_.resize(static_cast<std::size_t>(frame - start_) * format_.channelsPerFrame);
  }
}

void SoundPackets::dropBefore(std::int64_t frame) {
  // A frame beyond the end drops everything but moves start_ no further than that end, where the
  // decoder's next output belongs.
  const std::int64_t count = std::clamp<std::int64_t>(frame - start_, 0, end() - start_);
  decoded_.erase(decoded_.begin(), decoded_.begin() + count * format_.channelsPerFrame);
  start_ += count;
}

OSErr SoundPackets::read(std::int64_t first, std::uint32_t frames, bool waits,
                         std::vector<std::vector<float>>* channels) {
  // A read that begins exactly at the end continues without a reset, which is the usual case in
  // playing.
  if (nextSample_ == 0 || first < start_ || first > end()) goTo(first);
  const std::int64_t last = first + frames;
  // Each packet should become one frame at least.
  for (std::uint32_t left = frames + someBefore; end() < last && left > 0; --left) {
    const OSErr error = decodeNext(waits);
    // The packets of this description end here; what was decoded before is still delivered.
    if (error == noSampleAtTime) break;
    if (error != noErr) return error;
    dropBefore(first);
  }
  dropBefore(first);  // what lies behind is wanted again where edits play at another speed
  // Only the overlap is written. If 512 frames from 1000 on are wanted and 1200 to 1400 are kept,
  // 200 frames go to index 200 of each channel.
  const std::int64_t from = std::max(first, start_), to = std::min(last, end());
  if (from >= to) return noErr;
  std::vector<float*> places;
  for (auto& channel : *channels) places.push_back(channel.data() + (from - first));
  const void* const samples = decoded_.data() + (from - start_) * format_.channelsPerFrame;
  AudioReadSamples(format_, &samples, static_cast<std::uint32_t>(to - from), places.data());
  return noErr;
}
