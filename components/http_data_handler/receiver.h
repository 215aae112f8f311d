// The thread's part of a download: it asks until all is there, or until asking has no use.
#pragma once

#include "answer_meaning.h"
#include "arrival.h"

class Receiver final : AnswerReader {
 public:
  Receiver(Arrival& arrival, std::shared_ptr<ArrivingFile> file);
  OSErr run();

 private:
  bool begin(const AnswerHead& head) override;
  bool take(const char* bytes, std::size_t count) override;
  bool isWaiting() override;

  AnswerEnd ask();
  bool canAskForRest() const { return known_.received == 0 || !known_.validator.empty(); }
  bool waitToAskAgain(bool somebodyAnswers);
  void beginData(const AnswerHead& head);
  void useKept();
  void finish();

  Arrival& arrival_;
  const std::shared_ptr<ArrivingFile> file_;
  HttpRequests requests_;
  KnownData known_;
  AnswerMeaning meaning_{};
  std::string type_;
  std::int64_t place_ = 0;  // of the next byte that the server sends
  bool isWhole_ = false;
  OSErr error_ = noErr;  // of the disk

  std::uint64_t byteAt_ = 0;     // when the server last gave a sign
  std::uint64_t newByteAt_ = 0;  // ... and something that was not there
  std::uint64_t pause_ = 0;
};
