// The choice of a data handler, and opening it.
#include "foundation/data_handlers.h"

#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/time_bases.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "moviefile/security_policy.h"

namespace {

// A kind of access, and the grades that count for it.
struct Access {
  // A caller asks with the wanted bit; a handler answers with the same bits plus the two grades.
  // The grades add up, so a handler that sets both gets both.
  std::uint32_t wanted, well, best;
};
constexpr Access accesses[] = {
    {dataRefCanRead, dataRefReadsWell, dataRefReadsBest},
    {dataRefCanWrite, dataRefWritesWell, dataRefWritesBest},
    {dataRefCanWriteStream, dataRefWritesWell, dataRefWritesBest},
};

// -1 for a handler that lacks something that is wanted.
int scoreOf(std::uint32_t abilities, std::uint32_t wanted) {
  // A single missing ability rules the handler out, however good its grades are: wanting read and
  // write from one that can only read gives -1.
  if (wanted & ~abilities) return -1;
  int points = 0, kinds = 0;
  for (const Access& access : accesses) {
    if (!(wanted & access.wanted)) continue;
    ++kinds;
    if (abilities & access.well) points += 100;
    if (abilities & access.best) points += 1000;
  }
  // The average keeps the score comparable however many kinds are wanted. Read graded well and
  // best (1100) and write graded well (100) make 1200 / 2 = 600. With no listed kind wanted the
  // score is 0, which still beats the -1 that the search starts from.
  return kinds == 0 ? 0 : points / kinds;
}

// The candidate is opened just to be asked; the instance stays with its local owner and is not
// handed on.
OSErr askCandidate(Component candidate, Handle dataRef, std::uint32_t* abilities) {
  OwnedInstance instance;
  if (const OSErr error = OpenAComponent(candidate, instance.out()); error != noErr) return error;
  std::uint32_t answer = 0;
  const ComponentResult result = DataHCanUseDataRef(instance, dataRef, &answer);
  *abilities = answer;
  return static_cast<OSErr>(result);
}

// The handler hears of the time by which data will be needed, and of the name that requests go by.
void setTimeBase(ComponentInstance handler, TimeBase base) {
  DataHSetTimeBase(handler, base);
  TimeRecord time{};
  GetTimeBaseStatus_priv(base, &time);
  constexpr std::int32_t usualPriority = 30;
  DataHSetTimeHints(handler, 0, usualPriority, time.scale, 0, INT32_MAX);
  KMUUID name;
  if (KMTimeBaseGetProperty(base, 'kmim', 'uuid', sizeof name, &name, nullptr) == noErr)
    KMSetComponentProperty(handler, 'kmim', 'uuid', sizeof name, &name);
}

}  // namespace

OSErr chooseDataHandler(Handle dataRef, OSType type, std::uint32_t wanted, Component* best) {
  if (!dataRef) return invalidDataRef;
  if (!wanted || !type) return paramErr;
  // This bit is cleared after the check for zero, so a request of this bit alone passes, and every
  // handler that answers without error then scores 0.
  constexpr std::uint32_t ignored = 0x100;
  wanted &= ~ignored;
  OSErr error = noDataHandler;
  int bestScore = -1;
  const ComponentDescription description{'dhlr', type, 0, 0, 0};
  for (Component next = FindNextComponent(nullptr, &description); next;
       next = FindNextComponent(next, &description)) {
    std::uint32_t abilities = 0;
    if (const OSErr failed = askCandidate(next, dataRef, &abilities); failed != noErr) {
      // The first failure is told, but that a handler cannot run on this thread is told before all others.
      if (error == noDataHandler || failed == componentNotThreadSafeErr) error = failed;
      continue;
    }
    const int score = scoreOf(abilities, wanted);
    // Strictly greater: among equal scores the first one found stays, and a handler that scored -1
    // is never taken.
    if (score > bestScore) {
      *best = next;
      bestScore = score;
    }
  }
  // Success is read from *best, so the caller must set it to null beforehand. A failed candidate
  // does not matter once another one fits.
  return *best ? noErr : error;
}

// Gives null on failure and leaves the reason in the movies error, which is also set to noErr on
// success.
Component GetDataHandler_priv(Handle dataRef, OSType type, std::uint32_t wanted) {
  Component best = nullptr;
  RSetMoviesError_priv(chooseDataHandler(dataRef, type, wanted, &best));
  return best;
}

OSErr OpenADataHandler_priv(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                            std::uint32_t wanted, ComponentInstance* handler) {
  return OpenADataHandler2_priv(dataRef, type, anchor, anchorType, base, nullptr, wanted, handler);
}

OSErr OpenADataHandler2_priv(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                             KMSecurityPolicy policy, std::uint32_t wanted, ComponentInstance* handler) {
  if (!handler) return paramErr;
  *handler = nullptr;
  std::int32_t status = 0;
  if (!KMSecurityPolicyCanUseDataRef(policy, dataRef, type, &status)) return static_cast<OSErr>(status);

  // With an anchor, the handler is chosen by the anchor and its type; the reference itself is then
  // set relative to that anchor below.
  const Component component =
      anchor ? GetDataHandler_priv(anchor, anchorType, wanted) : GetDataHandler_priv(dataRef, type, wanted);
  if (!component) return noHandlerFound;
  OwnedInstance instance;
  if (const OSErr error = OpenAComponent(component, instance.out()); error != noErr) return error;
  if (!ComponentInstance{instance}) return handlerNotOpened;
  // The handler is told of the policy before it is given the reference, so it knows the rules when
  // it first sees what to open.
  tellRules(policy, instance);

  const ComponentResult result = anchor ? DataHSetDataRefWithAnchor(instance, anchor, type, dataRef)
                                        : DataHSetDataRef(instance, dataRef);
  // A reference that leads to nothing yet is accepted when writing is wanted, since the file may
  // still have to be created. A reader gets unresolvedDataRef back.
  const bool mayBeMissing = wanted & dataRefCanWrite;
  if (result != noErr && !(result == unresolvedDataRef && mayBeMissing)) return static_cast<OSErr>(result);
  if (base) setTimeBase(instance, base);
  *handler = instance.release();
  return noErr;
}

bool doesMediaLikeFile_priv(Media media, std::int16_t dataRefIndex, const FSSpec* file) {
  OwnedHandle alias;
  if (!media || NewAliasMinimal(file, alias.out()) != noErr) return true;
  // A component may store its answer in one byte.
  bool accepted = true;
  // Only a clear refusal gives false. Without a media, without an alias or when the handler
  // reports an error, the file counts as liked.
  return MediaIsDataRefOK((*media)->handler, dataRefIndex, alias, &accepted) != noErr || accepted;
}
