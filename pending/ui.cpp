#include "pending/dialogs.h"
#include "ui/dialogs.h"
#include "ui/movie_views.h"

OSErr UXMovieViewRegister() { return 0; }
OSErr UXMovieViewUnregister() { return 0; }

DialogPtr KMGetNewDialog_priv(std::int16_t, void*, WindowPtr, std::uint32_t) {
  return dialogAnswers.item ? reinterpret_cast<DialogPtr>(&dialogAnswers) : nullptr;
}
