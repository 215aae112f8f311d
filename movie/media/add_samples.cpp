// Adding samples and references to samples.
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/encoded_frames.h"
#include "movie/ask_handler.h"
#include "movie/media_samples.h"
#include "movie/records.h"

namespace {

// A description that names no data reference carries the media's default while the handler has it.
class WithDefaultDataRef {
 public:
  // The index is saved before the body can change it. With an index of 0 and a default of 2, the
  // handler sees 2 and the caller gets 0 back; an index of 3 stays 3 throughout. A default of -1
  // means there is none, and 0 stays.
  WithDefaultDataRef(Media media, SampleDescriptionHandle description)
      : description_(description), own_((*description)->dataRefIndex) {
    const std::int16_t standard = (*media)->defaultDataRefIndex;
    if (own_ == 0 && standard != -1) (*description)->dataRefIndex = standard;
  }
  // The index is put back whether the handler succeeded or not. The description is reached through
  // its handle anew, since its block may have moved during the call.
  ~WithDefaultDataRef() { (*description_)->dataRefIndex = own_; }
  WithDefaultDataRef(const WithDefaultDataRef&) = delete;
  WithDefaultDataRef& operator=(const WithDefaultDataRef&) = delete;

 private:
  SampleDescriptionHandle description_;
  std::int16_t own_;
};

// This has to pass before a WithDefaultDataRef is made, which reads and writes the description
// without testing it. The size test makes sure that dataRefIndex lies within the handle.
OSErr checkNewSamples(Media media, SampleDescriptionHandle description, TimeValue64 duration) {
  if (!isValid(media)) return invalidMedia;
  if (!description ||
      QRMemGetHandleSize(reinterpret_cast<Handle>(description)) < Size{sizeof(SampleDescription)}) {
    return recorded(paramErr);
  }
  return duration == 0 ? recorded(badDuration) : OSErr{noErr};
}

}  // namespace

OSErr AddMediaSample_priv(Media media, Handle data, Size offset, Size size, TimeValue durationPerSample,
                          SampleDescriptionHandle description, std::int32_t numberOfSamples,
                          std::int16_t flags, TimeValue* sampleTime) {
  if (const OSErr error = checkNewSamples(media, description, durationPerSample)) return error;
  const WithDefaultDataRef withDefault(media, description);
  // The exclusive or flips those bits of the caller's flags that handlersFlags names: one set in
  // both arrives clear, one set only in handlersFlags arrives set. The cast brings the result back
  // to the 16 bits that the handler takes. The default index holds until the handler has returned.
  return changeByHandler(media, MediaAddSample, data, offset, size, durationPerSample, description,
                         numberOfSamples, static_cast<std::int16_t>(flags ^ handlersFlags), sampleTime);
}

OSErr AddMediaSample2_priv(Media media, const void* data, Size size, TimeValue64 decodeDurationPerSample,
                           TimeValue64 displayOffset, SampleDescriptionHandle description,
                           std::int32_t numberOfSamples, std::uint32_t flags, TimeValue64* sampleDecodeTime) {
  if (const OSErr error = checkNewSamples(media, description, decodeDurationPerSample)) return error;
  const WithDefaultDataRef withDefault(media, description);
  // The duration and the offset go by address, and the handler reads this function's own
  // parameters, which last through the call. Here handlersFlags goes along as an argument of its
  // own, and the caller's flags stay as they are.
  return changeByHandler(media, MediaAddSampleB, data, size, &decodeDurationPerSample, &displayOffset,
                         description, numberOfSamples, flags, handlersFlags, sampleDecodeTime);
}

OSErr AddMediaSampleFromEncodedFrame_priv(Media media, ICMEncodedFrame frame, TimeValue64* sampleDecodeTime) {
  if (!isValid(media)) return invalidMedia;
  ImageDescriptionHandle description = nullptr;
  if (const OSErr error = ICMEncodedFrameGetImageDescription(frame, &description)) return recorded(error);
  // A frame is added as exactly one sample. The description comes from the frame and is not
  // disposed of here; if it names no data reference, its index is changed for the length of the
  // call and then put back.
  return AddMediaSample2_priv(media, ICMEncodedFrameGetDataPtr(frame), ICMEncodedFrameGetDataSize(frame),
                              ICMEncodedFrameGetDecodeDuration(frame), ICMEncodedFrameGetDisplayOffset(frame),
                              reinterpret_cast<SampleDescriptionHandle>(description), 1,
                              ICMEncodedFrameGetMediaSampleFlags(frame), sampleDecodeTime);
}

// --- References

OSErr AddMediaSampleReference_priv(Media media, std::int32_t dataOffset, Size size,
                                   TimeValue durationPerSample, SampleDescriptionHandle description,
                                   std::int32_t numberOfSamples, std::int16_t flags, TimeValue* sampleTime) {
  if (!isValid(media)) return invalidMedia;
  if (durationPerSample == 0) return recorded(badDuration);
  // The description goes to the handler as it came, without the media's default index filled in.
  // The flags are flipped as in AddMediaSample_priv.
  return changeByHandler(media, MediaAddSampleReference, dataOffset, size, durationPerSample, description,
                         numberOfSamples, static_cast<std::int16_t>(flags ^ handlersFlags), sampleTime);
}

OSErr AddMediaSampleReferences_priv(Media media, SampleDescriptionHandle description, std::int32_t count,
                                    const SampleRef32Record* references, TimeValue* sampleTime) {
  return changeByHandler(media, MediaAddSampleReferences, description, count, references, sampleTime);
}

// These references are of another record type than those above, so they go to a handler call of
// their own, which takes handlersFlags separately. The time still comes back as a TimeValue, not a
// TimeValue64.
OSErr AddMediaSampleReferences64_priv(Media media, SampleDescriptionHandle description, std::int32_t count,
                                      const SampleRefRecord* references, TimeValue* sampleTime) {
  return changeByHandler(media, MediaSTAddSampleReferencesS64, description, handlersFlags, sampleTime,
                         nullptr, 0, count - 1, references, nullptr);
}
