// Data that may still be on its way to this machine.
#pragma once

#include "kinemo/error_numbers.h"
#include "moviefile/files/storage.h"

struct FileSizeInfo {
  std::int64_t size, available;
  bool sizeIsKnown, availableIsFresh;
};

// Some handlers only begin to load when something is read, and know no size before. dataStillArriving: this
// one has begun, and will tell later.
[[nodiscard]] OSErr carefullyGetFileSize(ComponentInstance dataHandler, std::int64_t* size);

// How many bytes have arrived. The call's own result: the handler may not know.
ComponentResult getAvailableFileSize(ComponentInstance dataHandler, std::int64_t* size);

// Fills in what is not known yet. The flags forget everything before, or only how much is available.
[[nodiscard]] OSErr updateFileSizeInfo(ComponentInstance dataHandler, FileSizeInfo* info, bool reset,
                                       bool refreshAvailable);

// The size of data whose end is known only when it is there, as from servers that do not tell it.
inline constexpr std::int64_t openSize = INT64_MAX;

// Answers dataStillArriving where an ordinary storage would wait, if that is wanted.
class ArrivingStorage final : public HandlerStorage {
 public:
  ArrivingStorage(ComponentInstance dataHandler, bool waits) : HandlerStorage(dataHandler), waits_(waits) {}
  [[nodiscard]] OSErr read(std::int64_t offset, void* bytes, Size count) override;
  [[nodiscard]] OSErr getSize(std::int64_t* size) override;
  // Whether some of these bytes are still on their way.
  bool lacks(std::int64_t offset, std::int64_t count) const;

 private:
  [[nodiscard]] OSErr look();

  const bool waits_;
  FileSizeInfo info_{};
};
