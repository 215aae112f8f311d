/*
 * Keeps the colours, pen, text settings and background pattern of the current port in a record,
 * and puts them back later. The record stays the caller's until SetThemeDrawingState is called
 * with dispose; without it the same state can be set again. Both calls use the port that is
 * current at that moment.
 */
#include <new>

#include "host/errors.h"
#include "host/grevel/text.h"
#include "host/theme.h"

struct OpaqueThemeState {
  RGBColor foreground, background;
  PenState pen;
  TextSettings text;
  PixPatHandle pattern;
};

OSErr GetThemeDrawingState(ThemeDrawingState* state) {
  *state = new (std::nothrow) OpaqueThemeState;
  if (!*state) return memFullErr;
  CGrafPtr port;
  GetPort(&port);
  GetForeColor(&(*state)->foreground);
  GetBackColor(&(*state)->background);
  GetPenState(&(*state)->pen);
  GetPortText(port, &(*state)->text);
  (*state)->pattern = NewPixPat();
  // If there is no memory for a pattern, the rest is still kept, and setting the state leaves the
  // background pattern alone.
  if ((*state)->pattern) GetPortBackPixPat(port, (*state)->pattern);
  return noErr;
}

OSErr SetThemeDrawingState(ThemeDrawingState state, bool dispose) {
  if (!state) return paramErr;
  CGrafPtr port;
  GetPort(&port);
  RGBForeColor(&state->foreground);
  RGBBackColor(&state->background);
  SetPenState(&state->pen);
  SetPortText(port, &state->text);
  if (state->pattern) SetPortBackPixPat(port, state->pattern);
  if (!dispose) return noErr;
  if (state->pattern) DisposePixPat(state->pattern);
  delete state;
  return noErr;
}

OSErr NormalizeThemeDrawingState() {
  constexpr TextSettings plain{systemFont, plainFace, 0, 1};
  CGrafPtr port;
  GetPort(&port);
  ForeColor(blackColor);
  BackColor(whiteColor);
  BackPat(&plainPattern);
  ResetPen();
  SetPortText(port, &plain);
  return noErr;
}
