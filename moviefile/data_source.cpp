/*
 * Reads what a data reference points to through a data handler and gives it to the client's
 * procedures, in pieces or all at once. The client makes a source, calls KMDataSourceTask_priv
 * until it reports the end, and disposes of the source. Each of these calls takes at most one step
 * through the states, from opening over the size to the reading. The handler's answers arrive in
 * an AwaitedAnswer and take effect in takeAnswer, during a later task call. A source holds itself
 * through self, so that a procedure may dispose of it while a task runs.
 */
#include "moviefile/data_source.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <optional>
#include <string>

#include "foundation/awaited_answer.h"
#include "foundation/data_handlers.h"
#include "foundation/log.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/system.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"
#include "moviefile/files/storage.h"
#include "moviefile/security_policy.h"

// What the client gave.
struct DataSourceRequest {
  OSType dataRefType;
  // The handle itself is kept, not a copy. It has to stay valid at least until the first task call
  // has opened it.
  Handle dataRef;
  Word tag, refCon;
  KMDataSourceDataProc dataProc;
  KMDataSourceDoneProc doneProc;
  std::uint32_t pieceSize, flags;
};

struct KMDataSourceRecord : DataSourceRequest {
  explicit KMDataSourceRecord(const DataSourceRequest& request) : DataSourceRequest(request) {}
  // Members go in reverse order, so without the reset here the buffer would be freed before the
  // handler that may still fill it.
  ~KMDataSourceRecord() {
    if (handler) DataHCloseForRead(handler);
    handler.reset();  // nothing writes into the buffer from now on
  }
  OSErr task();

  enum { isNew, waitsForSize, reads, isFinished } state = isNew;
  std::shared_ptr<KMDataSourceRecord> self;  // until the client disposes of it, which its procedures may do

 private:
  OSErr open();
  OSErr start();
  OSErr askSize();
  OSErr beginReading();
  OSErr request();
  OSErr takePiece();
  OSErr goOnAtEnd();
  OSErr finish();
  void takeAnswer();

  OwnedInstance handler;
  std::unique_ptr<char[]> buffer;
  // Remembered at the start, because beginReading replaces a pieceSize of 0 with the whole size.
  const bool takesAll = pieceSize == 0;
  bool canReadAsync = false;
  // delivered is also the place of the next read. size counts only once sizeIsKnown is set.
  std::int64_t size = 0, delivered = 0;
  AwaitedAnswer answer;
  // An error stays here and ends the work, except for eofErr while the size is unknown.
  OSErr status = noErr;
  bool sizeIsKnown = false, pieceIsThere = false;
};

// The handler may have given it at any time, on a thread of its own.
void KMDataSourceRecord::takeAnswer() {
  // The state tells what the answer was for, so just one question may be open at a time.
  const std::optional<OSErr> given = answer.take();
  if (!given) return;
  status = *given;
  (state == waitsForSize ? sizeIsKnown : pieceIsThere) = true;
}

namespace {

// For the log, where a user's name and password have no place.
std::string addressOf(Handle dataRef) {
  std::string address(textUpToZeroIn(dataRef));
  const std::size_t start = address.find("://");
  if (start == address.npos) return address;
  const std::size_t at = address.substr(0, address.find_first_of("/?#", start + 3)).rfind('@');
  return at == address.npos || at < start ? address : address.erase(start + 3, at + 1 - (start + 3));
}

}  // namespace

OSErr KMDataSourceRecord::open() {
  Component component = nullptr;
  if (chooseDataHandler(dataRef, dataRefType, dataRefCanRead, &component) != noErr) return noHandlerFound;
  if (const OSErr error = OpenAComponent(component, handler.out())) return error;
  if (flags & dataSourceKeepsNoCache) {
    const bool keeps = false;
    // The result is ignored, so a handler that does not know this property is used all the same.
    KMSetComponentProperty(handler, 'cach', 'pers', sizeof keeps, &keeps);
  }
  std::int32_t refusal = noErr;
  // Asked before the opened handler gets the reference, so a refused one is not opened for
  // reading.
  if (!KMSecurityPolicyCanUseDataRef(nullptr, dataRef, dataRefType, &refusal)) {
    withoutExceptions([&] {
      logTrouble("dataSourceTask: Security policy violation for URL - %s", addressOf(dataRef).c_str());
    });
    return static_cast<OSErr>(refusal);
  }
  ComponentResult result = DataHSetDataRef(handler, dataRef);
  if (result == noErr) result = DataHOpenForRead(handler);
  return static_cast<OSErr>(result);
}

OSErr KMDataSourceRecord::start() {
  if (const OSErr error = open()) return error;
  canReadAsync = !(flags & dataSourceAvoidsReadAsync) && CallComponentCanDo(handler, DataHReadAsyncSelector);
  // Pieces need no size in advance: reading goes on until eofErr, and then goOnAtEnd asks for it.
  if (canReadAsync && !takesAll) return beginReading();
  // All at once needs the size first, to make the buffer. The handler stores it in size and
  // answers later; if it lacks the call, askSize is tried below.
  if (canReadAsync) {
    const ComponentResult result =
        DataHGetFileSizeAsync(handler, &size, AwaitedAnswer::come, answer.expect());
    if (result == noErr) state = waitsForSize;
    if (!notImplemented(result)) return static_cast<OSErr>(result);
  }
  const OSErr error = askSize();
  if (error == dataStillArriving) {
    state = waitsForSize;
    return noErr;
  }
  return error == noErr ? beginReading() : error;
}

// Never waits for a server.
OSErr KMDataSourceRecord::askSize() {
  std::int64_t whole = 0;
  const ComponentResult result = DataHGetFileSizeAsync(handler, &whole, nullptr, 0);
  const OSErr error =
      notImplemented(result) ? HandlerStorage(handler).getSize(&whole) : static_cast<OSErr>(result);
  // size is left alone on failure, since whole may hold nothing of use then.
  if (error == noErr) size = whole;
  sizeIsKnown = error == noErr;
  return error;
}

OSErr KMDataSourceRecord::beginReading() {
  state = reads;
  // A negative size would turn into a huge piece in the cast below.
  if (size < 0) return paramErr;
  if (takesAll && size > INT32_MAX) return memFullErr;
  if (sizeIsKnown) {
    // With a known size of 1000 and pieces of 4096, the first piece is 1000.
    pieceSize = static_cast<std::uint32_t>(takesAll ? size : std::min<std::int64_t>(pieceSize, size));
    // Empty data needs no request. The next task call finds a piece of 0 bytes, so dataProc is
    // called once with a null buffer, and then the source finishes.
    pieceIsThere = size == 0;
    if (size == 0) return noErr;
  }
  // One buffer serves all pieces, since later ones are no larger. The client must therefore use or
  // copy the bytes before dataProc returns.
  buffer.reset(new (std::nothrow) char[pieceSize]);
  return buffer ? request() : OSErr{memFullErr};
}

OSErr KMDataSourceRecord::request() {
  // Cleared before asking, so that the last piece is not delivered twice. Clearing status also
  // removes the eofErr that led to goOnAtEnd.
  pieceIsThere = false;
  status = noErr;
  if (canReadAsync) {
    // The handler gets the address of delivered, which changes only after the answer has been
    // taken.
    return static_cast<OSErr>(
        DataHReadAsync(handler, buffer.get(), pieceSize, &delivered, AwaitedAnswer::come, answer.expect()));
  }
  return static_cast<OSErr>(DataHScheduleData(handler, buffer.get(), delivered, pieceSize, answer.expect(),
                                              nullptr, AwaitedAnswer::come));
}

OSErr KMDataSourceRecord::takePiece() {
  if (dataProc) dataProc(refCon, tag, pieceSize, buffer.get());
  // dataProc may have disposed of the source. The record still exists because the running task
  // holds it, but no new read may begin.
  if (!self) return noErr;
  delivered += pieceSize;
  if (sizeIsKnown) {
    if (delivered >= size) return finish();
    // With 2500 bytes and pieces of 1000 this gives 1000, 1000 and 500.
    pieceSize = static_cast<std::uint32_t>(std::min<std::int64_t>(pieceSize, size - delivered));
  }
  return request();
}

// Only now is it known that less is left than a whole piece.
OSErr KMDataSourceRecord::goOnAtEnd() {
  // With 2500 bytes of unknown size and pieces of 1000, the read at 2000 gives eofErr. The size is
  // asked now and the last 500 are requested.
  if (const OSErr error = askSize()) return error;
  // Data that ends exactly with a piece has nothing left to read.
  if (size <= delivered) return finish();
  pieceSize = static_cast<std::uint32_t>(std::min<std::int64_t>(pieceSize, size - delivered));
  return request();
}

OSErr KMDataSourceRecord::finish() {
  // Set before doneProc, so that a task call from inside it finds the source finished and does no
  // more work.
  state = isFinished;
  status = noErr;
  if (doneProc) doneProc(refCon, tag);
  return noErr;
}

OSErr KMDataSourceRecord::task() {
  const bool isAtEnd = status == eofErr && state == reads && !sizeIsKnown;
  // After a failure or the end, further calls repeat the result and do nothing.
  if ((status != noErr && !isAtEnd) || state == isFinished) return status;
  OSErr error = noErr;
  if (state == isNew) {
    error = start();
  } else {
    // Gives the handler time first, so an answer that comes during this call is taken at once.
    DataHTask(handler);
    takeAnswer();
    const OSErr now = status;
    if (state == waitsForSize) {
      // Without asynchronous reading no answer brings the size, so it is asked for again at each
      // call until it is there.
      if (!canReadAsync && !sizeIsKnown) error = askSize();
      if (error == dataStillArriving) return noErr;
      if (error == noErr && sizeIsKnown && now == noErr) error = beginReading();
    } else if (now == eofErr && !sizeIsKnown) {
      error = goOnAtEnd();
    } else if (pieceIsThere && now == noErr) {
      // One piece per call, so the client gets control back between pieces.
      error = takePiece();
    }
  }
  if (error != noErr) status = error;
  // The end of data whose size nobody knew is no error.
  return status == eofErr && state == reads && !sizeIsKnown ? OSErr{noErr} : status;
}

OSErr KMDataSourceNewWithFlags_priv(KMDataSource* source, Word tag, std::uint32_t pieceSize,
                                    OSType dataRefType, Handle dataRef, Word refCon,
                                    KMDataSourceDataProc dataProc, KMDataSourceDoneProc doneProc,
                                    std::uint32_t flags) {
  // One of the two procedures is enough: without dataProc the data is read and just the end is
  // reported.
  if (!source || dataRefType == 0 || !dataRef || (!dataProc && !doneProc)) return paramErr;
  *source = nullptr;
  const auto made = std::make_shared<KMDataSourceRecord>(
      DataSourceRequest{dataRefType, dataRef, tag, refCon, dataProc, doneProc, pieceSize, flags});
  // The record now keeps itself alive until the client disposes of it. Nothing is opened before
  // the first task call.
  made->self = made;
  *source = made.get();
  return noErr;
}
OSErr KMDataSourceNew_priv(KMDataSource* source, Word tag, std::uint32_t pieceSize, OSType dataRefType,
                           Handle dataRef, Word refCon, KMDataSourceDataProc dataProc,
                           KMDataSourceDoneProc doneProc) {
  return KMDataSourceNewWithFlags_priv(source, tag, pieceSize, dataRefType, dataRef, refCon, dataProc,
                                       doneProc, 0);
}

OSErr KMDataSourceTask_priv(KMDataSource source, bool* finished) {
  if (!source || !finished) return paramErr;
  // Keeps the record until this call returns. Without it, a procedure that disposes of the source
  // would free it while task still runs, and source->self could not be read below.
  const std::shared_ptr<KMDataSourceRecord> held = source->self;
  const OSErr error = source->task();
  *finished = !source->self || error != noErr || source->state == KMDataSourceRecord::isFinished;
  return error;
}

OSErr KMDataSourceDispose_priv(KMDataSource source) {
  if (!source) return paramErr;
  // self becomes null at once, which takePiece checks. The record goes when last does, or at the
  // end of a task that still holds it.
  const std::shared_ptr<KMDataSourceRecord> last = std::move(source->self);
  return noErr;
}

OSErr KMDataSourceGetPropertyInfo_priv(KMDataSource, OSType propertyClass, OSType property, OSType* type,
                                       std::uint32_t* size, std::uint32_t* flags) {
  if (propertyClass != 'ctxt' || property != 'cops') return noSuchProperty;
  // Each result may be NULL when the client does not want it.
  if (type) *type = 'mrty';
  if (size) *size = sizeof(KMSecurityPolicy);
  if (flags) *flags = propertyIsWritable | propertyIsReadable | propertyIsRetained | propertyIsObject;
  return noErr;
}
OSErr KMDataSourceGetProperty_priv(KMDataSource, OSType propertyClass, OSType property, std::uint32_t size,
                                   void* value, std::uint32_t* sizeUsed) {
  if (propertyClass != 'ctxt' || property != 'cops') return noSuchProperty;
  if (size < sizeof(KMSecurityPolicy)) return bufferTooSmall;
  // A source keeps no policy of its own, so the answer is a null one.
  const KMSecurityPolicy none = nullptr;
  std::memcpy(value, &none, sizeof none);
  if (sizeUsed) *sizeUsed = sizeof none;
  return noErr;
}
OSErr KMDataSourceSetProperty_priv(KMDataSource, OSType propertyClass, OSType property, std::uint32_t size,
                                   const void*) {
  const bool isPolicy = propertyClass == 'ctxt' && property == 'cops';
  // A wrong size for the known property is reported as such; otherwise the answer is
  // noSuchProperty, and nothing is stored.
  return isPolicy && size != sizeof(KMSecurityPolicy) ? bufferTooSmall : noSuchProperty;
}
