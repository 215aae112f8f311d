// The thread's part of a download: it asks until all is there, or until asking has no use.
#pragma once

#include <optional>

#include "arrival.h"
#include "next_step.h"

class Receiver final : AnswerReader {
 public:
  Receiver(Arrival& arrival, std::shared_ptr<ArrivingFile> file);
  // Returns when all is there, or after an error. Then it can go on where it was, and behind the end of what
  // somebody is still writing.
  void run();
  // Nobody will ask any more.
  void close();

 private:
  void learnFromArrival();
  [[nodiscard]] OSErr receive();
  void askFrom(std::int64_t start);
  bool hasGrown();
  void noteAge(const AnswerHead& head);
  bool isSameAgain(const char* bytes, std::int64_t count);
  bool begin(const AnswerHead& head) override;
  bool take(const char* bytes, std::size_t count) override;
  bool isWaiting() override;

  AnswerEnd askFollowing(std::string url);
  AnswerEnd ask();
  Wanted wanted() const;
  Wanted wantedFirst() const;
  bool leaves();
  bool yields();
  bool answersBeside();
  std::int64_t received() const;
  std::int64_t taken() const;
  std::int64_t soon() const REQUIRES(arrival_.lock);
  Wishes wishes() const;
  std::uint64_t patience(std::uint64_t usual) const;
  bool waitToAskAgain(bool somebodyAnswers);
  void tellEarlierData(const std::string& now);
  void compareWithEarlierData(std::int64_t start, const char* bytes, std::int64_t count);
  void tellWhatIsTheSame(std::int64_t size);
  void beginData(const AnswerHead& head);
  void useKept();
  void finish(std::int64_t start = 0, std::int64_t end = 0);

  Arrival& arrival_;  // what it knows of the data changes only here
  const std::shared_ptr<ArrivingFile> file_;
  std::optional<HttpRequests> requests_;
  KnownData known_;
  AnswerMeaning meaning_{};
  std::string type_;
  AnswerHead head_;            // of an answer that is compared
  std::int64_t place_ = 0;     // of the next byte that the server sends
  std::int64_t partEnd_ = -1;  // of what it was asked for; -1: all that follows
  bool isWhole_ = false;

  bool isLeft_ = false;          // the last answer, for a part that somebody needs first
  bool isBeside_ = false;        // another answer is open meanwhile
  std::int64_t takenSince_ = 0;  // from the last answer
  int endsHere_ = 0;             // see Wanted
  OSErr error_ = noErr;          // of the disk

  std::uint64_t byteAt_ = 0;     // when the server last gave a sign
  std::uint64_t newByteAt_ = 0;  // ... and something that was not there
  std::uint64_t pause_ = 0;
  std::uint64_t namedPause_ = 0;  // by the server, before the next question
};
