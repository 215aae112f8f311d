// What the head of a server's answer means for data that is to be received.
#pragma once

#include "http_request.h"

// Whether the server can be asked for parts of the data, in any order.
enum class Parts {
  notPromised,
  promised,
  sent,         // it has kept its promise
  refused,      // ... or not
  allOrNothing  // it does not even send the rest, and is asked for all, though some is there already
};

// What is known of the data before the server answers.
struct KnownData {
  std::string url;         // where it is asked for now
  std::int64_t start = 0;  // from where on it is asked for; else than 0 when some is there already
  std::int64_t size = -1;  // -1: not known
  std::string validator;   // tells this data from any other under its address; may be empty
  bool isKept = false;     // the server was asked whether data of an earlier time still counts
  std::string firstURL;    // where it was asked for before any redirection
  Parts parts = Parts::notPromised;
  // It may have become longer since, or has no name. The answer begins with bytes that are there, and these tell
  // whether it is the same data.
  bool isCompared = false;
  bool staysOnSite = false;  // no other server may be asked
};

struct AnswerMeaning {
  enum Kind {
    none,        // there was no answer
    take,        // the bytes that follow belong to the place `start`
    useKept,     // what was kept is still right
    allIsThere,  // nothing is missing
    askThere,    // `address` has it
    askLater,
    refuse  // with this error
  } kind;
  std::int64_t start = 0;
  std::string address;
  OSErr error = noErr;
};

AnswerMeaning meaningOf(const AnswerHead& head, const KnownData& known);

// The strong tag or else the date. Whole headers ask whether data with this one still counts.
std::string validatorOf(const AnswerHead& head);
std::string ifStillTheSame(const std::string& validator);
// How long ago somebody wrote it, in seconds; -1: not known.
std::int64_t ageOf(const AnswerHead& head);
// The size of all the data, which is more than follows when the answer is only a part.
std::int64_t sizeOf(const AnswerHead& head);
