// The updater of MIME preferences.
#pragma once

#include "kinemo/calls/call.h"

// Gives the calls of an updater their numbers and argument types; number 6 stands under two names,
// with the same five words, so the number alone does not tell a scheme from a protocol.
KINEMO_CALL(    1, MIMEPrefsUpdaterGetInfo,         Word, Word, Word)
KINEMO_CALL(    2, MIMEPrefsUpdaterSetInfo,         Word, Word, Word)
KINEMO_CALL(    3, MIMEPrefsUpdaterBeginMIMEUpdate, std::int16_t, Word)
KINEMO_CALL(    4, MIMEPrefsUpdaterAddMIMEType,     Word, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(    5, MIMEPrefsUpdaterEndMIMEUpdate)
KINEMO_CALL(    6, MIMEPrefsUpdaterAddScheme,       Word, Word, Word, Word, Word)
KINEMO_CALL(    6, MIMEPrefsUpdaterAddProtocol,     Word, Word, Word, Word, Word)
