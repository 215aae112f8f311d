// The machine's sound devices.
#pragma once

// Adds them to the host's, and lets the usual one play by default.
void addSoundDevices();
