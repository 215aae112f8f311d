/*
 * Chooses, opens and prepares a data handler for a data reference. The order matters: caching,
 * timeout and the policy's rules are set before DataHSetDataRef, so they already hold when the
 * handler gets the reference. The work context itself and the time base follow after it. On a late
 * failure the opened instance stays in `handler`, whose owner closes it.
 */
#include "moviefile/open/movie_handler.h"

#include "foundation/data_handlers.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/work_context.h"
#include "movie/records.h"
#include "moviefile/security_policy.h"

OSErr openMovieHandler(Handle dataRef, OSType type, const MovieCreationOptions* options, Movie inPlaceOf,
                       OwnedInstance* handler) {
  Component component = nullptr;
  if (chooseDataHandler(dataRef, type, dataRefCanRead, &component) != noErr) return noHandlerFound;
  if (const OSErr error = OpenAComponent(component, handler->out())) return error;
  constexpr std::uint8_t isNew = 1;
  KMSetComponentProperty(*handler, 'dhlr', dataHandlerOpensAnew, sizeof isNew, &isNew);
  const KMWorkContext context = options ? options->workContext : nullptr;
  if (context) {
    // Starts as 1, so a context without this value leaves the handler's caching as it is; just an
    // explicit 0 is passed on.
    std::uint8_t caches = 1;
    KMWorkContextGetValue(context, 'cach', 'pers', sizeof caches, &caches, nullptr);
    if (caches == 0) KMSetComponentProperty(*handler, 'cach', 'pers', sizeof caches, &caches);
    std::uint32_t timeout = 0;
    if (KMWorkContextGetValue(context, 'netw', 'srto', sizeof timeout, &timeout, nullptr) == noErr) {
      KMSetComponentProperty(*handler, 'netw', 'srto', sizeof timeout, &timeout);
    }
  }
  // Options that are given decide alone, even if their policy is null; the existing movie's policy
  // counts only without options.
  const KMSecurityPolicy policy = options     ? options->securityPolicy
                                  : inPlaceOf ? (*inPlaceOf)->securityPolicy
                                              : nullptr;
  std::int32_t refusal = noErr;
  // A refused reference never reaches the handler, which is open by now but has no data.
  if (!KMSecurityPolicyCanUseDataRef(policy, dataRef, type, &refusal)) {
    return static_cast<OSErr>(refusal);
  }
  tellRules(policy, *handler);
  if (const auto error = static_cast<OSErr>(DataHSetDataRef(*handler, dataRef))) return error;
  if (context) {
    KMSetComponentProperty(*handler, 'ctxt', 'work', sizeof context, &context);
    const KMUUID* value = nullptr;
    // The context stores a pointer to the KMUUID, while the handler gets the KMUUID itself, hence
    // the two different sizes.
    KMWorkContextGetValue(context, 'inet', 'huth', sizeof value, &value, nullptr);
    if (value) KMSetComponentProperty(*handler, 'inet', 'huth', sizeof *value, value);
  }
  if (inPlaceOf && (*inPlaceOf)->timeBase) {
    DataHSetTimeBase(*handler, (*inPlaceOf)->timeBase);
    DataHSetTimeHints(*handler, 0, 30, (*inPlaceOf)->timeScale, 0, 0x7FFFFFFF);
  }
  return noErr;
}
