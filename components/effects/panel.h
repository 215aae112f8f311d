// The controls of an effect in the parameter dialog, and its preview.
#pragma once

#include "host/dialogs.h"
#include "kinemo/atoms.h"
#include "kinemo/errors.h"

struct EffectPanel;

// Builds the controls inside the item, for the effect that the description names, with its values in the
// parameters or else the usual ones.
[[nodiscard]] OSErr makePanel(KMAtomContainer description, KMAtomContainer parameters, std::uint32_t options,
                              DialogRef dialog, std::int16_t item, EffectPanel** panel);
[[nodiscard]] OSErr endPanel(EffectPanel* panel);

// -2053: the event is not for the panel.
[[nodiscard]] OSErr handlePanelEvent(EventRecord* event, EffectPanel* panel);

// The numbered actions that the dialog sends. unimplementedEntry for those that it does not know.
[[nodiscard]] OSErr doAction(EffectPanel* panel, std::int32_t action, Word parameter);
