// Components that are there for old movies only, and are offered only to users who want them.
#pragma once

#include "host/components.h"

bool StdCmp_AreLegacyCodecsEnabled();
bool StdCmp_IsLegacyCodec(Component component);

// Whether a compressor is left out of a list that stands beside a compression dialog. The one that the
// dialog has chosen stays.
bool StdCmp_IsLegacyCodecToFilter(ComponentInstance compressionDialog, Component component, OSType type);
