#include "pending/dialogs.h"
#include "ui/dialogs.h"
#include "ui/interaction.h"
#include "ui/movie_views.h"

std::int32_t KMBeginUserInteractionSuppression_priv() { return 0; }
void KMEndUserInteractionSuppression_priv(std::int32_t) {}
bool KMIsUserInteractionAllowed_priv() { return true; }

OSErr UXMovieViewRegister() { return 0; }
OSErr UXMovieViewUnregister() { return 0; }

DialogPtr KMGetNewDialog_priv(std::int16_t, void*, WindowPtr, std::uint32_t) {
  return dialogAnswers.item ? reinterpret_cast<DialogPtr>(&dialogAnswers) : nullptr;
}
