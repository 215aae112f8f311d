// Components that somebody needed and did not find.
#pragma once

#include "host/components.h"

// Remembers that a component like this is missing, so that the user can get it. The message, a text for the
// user, may be NULL. Without a description the first argument is the component itself.
OSErr KMReportMissingSoftware_priv(Word target, const ComponentDescription* description, Word message,
                                   std::uint32_t flags);
