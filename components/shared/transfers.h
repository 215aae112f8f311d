// What the data handlers do alike: the calls that read, write, append and size, for offsets of 32 and of 64
// bits, at once or later.
//
// A handler's own class has these functions, which do their work before they return:
//   OSErr read(std::int64_t offset, void* bytes, Size count);         // all of them, or an error
//   OSErr write(std::int64_t offset, const void* bytes, Size count);  // over what is there, and on behind it
//   OSErr append(const void* bytes, Size count, std::int64_t* offset);
//   OSErr getSize(std::int64_t* size);
//   OSErr setSize(std::int64_t size);
// and `Requests requests` for what is asked for with a completion. Those are served by the next DataHTask and
// dropped when the handler is closed before.
#pragma once

#include <array>
#include <memory>
#include <utility>
#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/callbacks.h"
#include "kinemo/calls/data_handler.h"

// An offset or size that a call for 32 bits cannot tell.
inline constexpr OSErr needs64Bits = -1310;

struct Transfer {
  enum Kind { read, write, size } kind;
  void* bytes;  // for `size` the address of the size
  std::int64_t offset;
  Size count;
};

struct Request {
  Transfer transfer;
  DataHCompletionUPP completion;
  Word refCon;
};

// What was asked for with a completion and is not answered yet.
class Requests {
 public:
  Requests() = default;
  ~Requests() { clear(); }
  Requests(const Requests&) = delete;
  Requests& operator=(const Requests&) = delete;

  void add(const Request& request) { waiting_.push_back(request); }
  void clear() {
    waiting_.clear();
    ++*timesCleared_;
  }

  // Runs those that are ready and calls their completions. One of these may ask for more, or close the
  // handler: then the others are not called any more, since nobody waits for them.
  template <typename IsReady, typename Run>
  void serve(IsReady isReady, Run run) {
    std::vector<Request> ready, waiting;
    for (const Request& request : waiting_) (isReady(request.transfer) ? ready : waiting).push_back(request);
    waiting_ = std::move(waiting);
    std::vector<OSErr> results;
    for (const Request& request : ready) results.push_back(run(request.transfer));
    const std::shared_ptr<const int> timesCleared = timesCleared_;
    const int before = *timesCleared;
    for (std::size_t i = 0; i < ready.size() && *timesCleared == before; ++i)
      ready[i].completion(ready[i].transfer.bytes, ready[i].refCon, results[i]);
  }

 private:
  std::vector<Request> waiting_;
  const std::shared_ptr<int> timesCleared_ = std::make_shared<int>(0);
};

template <typename Data>
struct Transfers {
  [[nodiscard]] static OSErr run(Data* data, const Transfer& t) {
    if (t.kind == Transfer::size) return data->getSize(static_cast<std::int64_t*>(t.bytes));
    if (!t.bytes || t.offset < 0 || t.count < 0 || t.offset > INT64_MAX - t.count) return paramErr;
    return t.kind == Transfer::read ? data->read(t.offset, t.bytes, t.count)
                                    : data->write(t.offset, t.bytes, t.count);
  }

  // Now, or with a completion in the next task.
  [[nodiscard]] static OSErr start(Data* data, const Transfer& transfer, DataHCompletionUPP completion,
                                   Word refCon) {
    if (!completion) return run(data, transfer);
    data->requests.add({transfer, completion, refCon});
    return noErr;
  }

  [[nodiscard]] static OSErr task(Data* data) {
    data->requests.serve([](const Transfer&) { return true; },
                         [&](const Transfer& transfer) { return run(data, transfer); });
    return noErr;
  }

  static bool isInHandle(Handle handle, Size offset, Size count) {
    return handle && *handle && offset >= 0 && count >= 0 && offset <= QRMemGetHandleSize(handle) - count;
  }
  [[nodiscard]] static OSErr getData(Data* data, Handle to, Size place, Size offset, Size count) {
    if (!isInHandle(to, place, count)) return paramErr;
    const HandleLock lock(to);
    return run(data, {Transfer::read, *to + place, offset, count});
  }
  [[nodiscard]] static OSErr putData(Data* data, Handle from, Size place, std::int32_t* offset, Size count) {
    if (!isInHandle(from, place, count)) return paramErr;
    std::int64_t end = 0;
    if (const OSErr error = data->getSize(&end); error != noErr) return error;
    if (end > INT32_MAX) return needs64Bits;
    const HandleLock lock(from);
    const OSErr error = data->append(*from + place, count, &end);
    if (offset) *offset = static_cast<std::int32_t>(end);
    return error;
  }
  [[nodiscard]] static OSErr append(Data* data, const void* bytes, std::int64_t* offset, Size count) {
    if (!bytes || count < 0) return paramErr;
    std::int64_t place = 0;
    const OSErr error = data->append(bytes, count, &place);
    if (offset) *offset = place;
    return error;
  }

  [[nodiscard]] static OSErr schedule(Data* data, void* to, Size offset, Size count, Word refCon, Word,
                                      DataHCompletionUPP completion) {
    return start(data, {Transfer::read, to, offset, count}, completion, refCon);
  }
  [[nodiscard]] static OSErr schedule64(Data* data, void* to, const std::int64_t* offset, Size count,
                                        Word refCon, Word, DataHCompletionUPP completion) {
    return offset ? start(data, {Transfer::read, to, *offset, count}, completion, refCon) : paramErr;
  }
  [[nodiscard]] static OSErr readAsync(Data* data, void* to, Size count, const std::int64_t* offset,
                                       DataHCompletionUPP completion, Word refCon) {
    return schedule64(data, to, offset, count, refCon, {}, completion);
  }
  [[nodiscard]] static OSErr write(Data* data, void* from, Size offset, Size count,
                                   DataHCompletionUPP completion, Word refCon) {
    return start(data, {Transfer::write, from, offset, count}, completion, refCon);
  }
  [[nodiscard]] static OSErr write64(Data* data, void* from, const std::int64_t* offset, Size count,
                                     DataHCompletionUPP completion, Word refCon) {
    return offset ? start(data, {Transfer::write, from, *offset, count}, completion, refCon) : paramErr;
  }

  // All data is there from the start, so this is also how much has arrived.
  [[nodiscard]] static OSErr getSize64(Data* data, std::int64_t* size) {
    return size ? data->getSize(size) : paramErr;
  }
  [[nodiscard]] static OSErr getSize(Data* data, std::int32_t* size) {
    std::int64_t whole = 0;
    if (!size) return paramErr;
    if (const OSErr error = data->getSize(&whole); error != noErr) return error;
    if (whole > INT32_MAX) return needs64Bits;
    *size = static_cast<std::int32_t>(whole);
    return noErr;
  }
  [[nodiscard]] static OSErr getSizeAsync(Data* data, std::int64_t* size, DataHCompletionUPP completion,
                                          Word refCon) {
    return size ? start(data, {Transfer::size, size, 0, 0}, completion, refCon) : paramErr;
  }
  [[nodiscard]] static OSErr setSize(Data* data, Size size) {
    return size >= 0 ? data->setSize(size) : paramErr;
  }
  [[nodiscard]] static OSErr setSize64(Data* data, const std::int64_t* size) {
    return size && *size >= 0 ? data->setSize(*size) : paramErr;
  }

  static constexpr std::array operations = {
      ComponentOperation{DataHTaskSelector, receiveCall<task>},
      ComponentOperation{DataHGetDataSelector, receiveCall<getData>},
      ComponentOperation{DataHPutDataSelector, receiveCall<putData>},
      ComponentOperation{DataHAppend64Selector, receiveCall<append>},
      ComponentOperation{DataHScheduleDataSelector, receiveCall<schedule>},
      ComponentOperation{DataHScheduleData64Selector, receiveCall<schedule64>},
      ComponentOperation{DataHReadAsyncSelector, receiveCall<readAsync>},
      ComponentOperation{DataHWriteSelector, receiveCall<write>},
      ComponentOperation{DataHWrite64Selector, receiveCall<write64>},
      ComponentOperation{DataHGetFileSizeSelector, receiveCall<getSize>},
      ComponentOperation{DataHGetFileSize64Selector, receiveCall<getSize64>},
      ComponentOperation{DataHGetFileSizeAsyncSelector, receiveCall<getSizeAsync>},
      ComponentOperation{DataHGetAvailableFileSizeSelector, receiveCall<getSize>},
      ComponentOperation{DataHGetAvailableFileSize64Selector, receiveCall<getSize64>},
      ComponentOperation{DataHSetFileSizeSelector, receiveCall<setSize>},
      ComponentOperation{DataHSetFileSize64Selector, receiveCall<setSize64>},
  };
};

// --- What all of them take and need not know: there is nothing to plan.

[[nodiscard]] inline OSErr acceptTimeBase(Word, Word) { return noErr; }
[[nodiscard]] inline OSErr acceptTimeHints(Word, Word, Word, Word, Word, Word) { return noErr; }
inline constexpr std::array acceptedOperations = {
    ComponentOperation{DataHSetTimeBaseSelector, receiveCall<acceptTimeBase>},
    ComponentOperation{DataHSetTimeHintsSelector, receiveCall<acceptTimeHints>},
};

// Flags of DataHGetInfoFlags.
inline constexpr std::uint32_t dataIsAllThere = 0x1;

// One table from several.
template <std::size_t... sizes>
constexpr auto joined(const std::array<ComponentOperation, sizes>&... parts) {
  std::array<ComponentOperation, (0 + ... + sizes)> all{};
  std::size_t i = 0;
  const auto add = [&](const auto& part) {
    for (const ComponentOperation& operation : part) all[i++] = operation;
  };
  (add(parts), ...);
  return all;
}
