// How far the media's data has to be there at each time, for movies whose data still arrives.
#include <algorithm>

#include "handler.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"

namespace {

// The data reference of each description, from 1.
std::vector<std::int16_t> dataRefsOfDescriptions(KMSampleTable table) {
  std::vector<std::int16_t> dataRefs{0};
  SampleDescriptionHandle description = nullptr;
  while (KMSampleTableCopySampleDescription(table, static_cast<std::int32_t>(dataRefs.size()), nullptr,
                                            &description) == noErr) {
    const OwnedHandle owned(reinterpret_cast<Handle>(description));
    dataRefs.push_back((*description)->dataRefIndex);
  }
  return dataRefs;
}

// Fills the handle with a row for each data reference, and in it for each step of time with where the data
// ends that is needed until then. `skew` is the length of a row.
template <typename Offset>
OSErr makeTimeTable(MediaHandler* handler, Handle offsets, std::intptr_t start, std::intptr_t end,
                    std::intptr_t increment, std::int16_t firstDataRef, std::int16_t lastDataRef,
                    std::int32_t* skew) {
  if (!offsets || start < 0 || end < start || increment < 1 || firstDataRef < 1 ||
      lastDataRef < firstDataRef) {
    return paramErr;
  }
  const std::int64_t count = (std::int64_t{end} - start + (increment - 1)) / increment;
  const std::int64_t rows = lastDataRef - firstDataRef + 1;
  const std::int64_t bytes = count * rows * std::int64_t{sizeof(Offset)};
  if (bytes > INTPTR_MAX) return memFullErr;
  if (const OSErr error = QRMemSetHandleSize(offsets, static_cast<Size>(bytes))) return error;
  auto* table = reinterpret_cast<Offset*>(*offsets);
  std::fill_n(table, count * rows, Offset{0});
  store(skew, count);

  const std::vector<std::int16_t> dataRefs = dataRefsOfDescriptions(handler->samples().table());
  for (const KMSampleTableEntry& entry : handler->samples().entries()) {
    const auto description = static_cast<std::size_t>(entry.descriptionID);
    const std::int16_t dataRef = description < dataRefs.size() ? dataRefs[description] : std::int16_t{0};
    if (dataRef < firstDataRef || dataRef > lastDataRef) continue;
    Offset* row = table + (dataRef - firstDataRef) * count;
    const std::int64_t runStart = entry.firstDecodeTime;
    const std::int64_t runEnd = runStart + entry.numberOfSamples * entry.decodeDuration;
    const std::int64_t firstSlot = std::max<std::int64_t>(runStart - start, 0) / increment;
    for (std::int64_t slot = firstSlot; slot < count && start + slot * increment < runEnd; ++slot) {
      const std::int64_t slotEnd = std::min(start + (slot + 1) * increment, runEnd);
      const std::int64_t samples = (slotEnd - runStart + entry.decodeDuration - 1) / entry.decodeDuration;
      row[slot] = std::max(row[slot], static_cast<Offset>(entry.dataOffset + bytesOfFirst(entry, samples)));
    }
  }
  return noErr;
}

constexpr ComponentOperation timeTableCalls[] = {
    {MediaMakeMediaTimeTablePrivSelector, receiveCall<makeTimeTable<std::int32_t>>},
    {MediaMakeMediaTimeTable64PrivSelector, receiveCall<makeTimeTable<std::int64_t>>},
};

}  // namespace

constinit const Operations timeTableOperations = timeTableCalls;
