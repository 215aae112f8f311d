// The machine's display: one window, or all of it, with the host's main screen in it.
#pragma once

bool connectDisplay();
void openDisplay();
