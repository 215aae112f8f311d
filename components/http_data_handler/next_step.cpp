#include "next_step.h"

#include "kinemo/error_numbers.h"

namespace {

// Nothing that is there is asked for again, unless the server sends all or nothing.
Next askFor(const KnownData& known, Parts parts, const Wanted& wanted) {
  if (parts == Parts::allOrNothing) return {Next::ask, 0, -1, parts};
  KnownData now = known;
  now.parts = parts;
  const std::int64_t received = wanted.there.endFrom(0);
  const std::int64_t start = isElsewhere(now, wanted, received) ? wanted.place : received;
  const std::int64_t next = wanted.there.nextFrom(start);
  return {Next::ask, start, next < INT64_MAX ? next : -1, parts};
}

}  // namespace

// Before there is a beginning nothing would tell a part from that of other data.
bool isElsewhere(const KnownData& known, const Wanted& wanted, std::int64_t place) {
  const bool sendsParts = known.parts == Parts::promised || known.parts == Parts::sent;
  const bool isMissing =
      wanted.place >= 0 && wanted.place < known.size && wanted.there.endFrom(wanted.place) == wanted.place;
  return sendsParts && isMissing && wanted.there.endFrom(0) > 0 &&
         (wanted.place < place || wanted.place - place > wanted.soon);
}

Next nextStep(const KnownData& known, const AnswerEnd& last, const Wanted& wanted) {
  const std::int64_t received = wanted.there.endFrom(0);
  switch (last.kind) {
    case AnswerEnd::complete:
      return askFor(known, known.parts, wanted);
    case AnswerEnd::broken:
      // The server has no more, whatever it says.
      if (wanted.endsHere >= 3) return {Next::giveUp, 0, -1, known.parts, transferFailed};
      return {Next::pause, 0, -1, known.parts};
    case AnswerEnd::nobodyThere:
      return {Next::pause, 0, -1, known.parts};
    case AnswerEnd::refused:
      // The server has promised parts, and does not send them: then all comes in its order, or once more.
      if (known.start > received) return askFor(known, Parts::refused, wanted);
      if (known.parts == Parts::sent || known.parts == Parts::refused)
        return askFor(known, Parts::allOrNothing, wanted);
      break;
    case AnswerEnd::failed:
      break;
  }
  return {Next::giveUp, 0, -1, known.parts, last.error};
}
