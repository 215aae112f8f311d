// Whether a point belongs to what a frame shows. Only the codec knows.
#include "imagesequence/sequence.h"
#include "kinemo/calls/image_codec.h"

OSErr PtInDSequenceData(ICMSequence sequence, const void* data, std::int32_t dataSize, Point where,
                        bool* hit) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !data || !hit) return paramErr;
  // With no codec open there is nobody to ask: the call succeeds and leaves *hit as the caller set
  // it, so callers should fill it beforehand.
  if (!sequence->codec) return noErr;
  return static_cast<OSErr>(
      ImageCodecHitTestData(sequence->codec, sequence->description, data, dataSize, where, hit));
}

OSErr HitTestDSequenceData(ICMSequence sequence, const void* data, std::int32_t dataSize, Point where,
                           std::int32_t* hit, std::uint32_t flags) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !data || !hit) return paramErr;
  if (!sequence->codec) return noErr;
  const ComponentResult result = ImageCodecHitTestDataWithFlags(sequence->codec, sequence->description, data,
                                                                dataSize, where, hit, flags);
  // A codec without the call that takes flags is asked through PtInDSequenceData instead. isHit
  // starts from *hit, so a missing answer changes nothing but its form: 5 comes back as 1, and 0
  // stays 0.
  if (!notImplemented(result)) return static_cast<OSErr>(result);
  bool isHit = *hit != 0;
  const OSErr error = PtInDSequenceData(sequence, data, dataSize, where, &isHit);
  if (error == noErr) *hit = isHit;
  return error;
}
