/*
 * Hands calls that open something in another application through enter to their implementations,
 * and returns their error unchanged.
 */
#include "update/other_applications.h"
#include "entry/enter.h"

OSErr KMOpenControlPanel(OSType tab) { return enter(KMOpenControlPanel_priv, tab); }
OSErr KMOpenSelection(const FSSpec* file) { return enter(KMOpenSelection_priv, file); }
OSErr KMOpenUpdater(std::uint32_t flags) { return enter(KMOpenUpdater_priv, flags); }
OSErr KMOpenURLInPlayer(const char* url) { return enter(KMOpenURLInPlayer_priv, url); }
