// Whether the library may ask the user something.
#pragma once

#include <cstdint>

// While a thread has its questions suppressed, nothing is shown. Begin answers what End must be given.
std::int32_t KMBeginUserInteractionSuppression_priv();
void KMEndUserInteractionSuppression_priv(std::int32_t before);

// Whether the code that asks may show something to the user now.
bool KMIsUserInteractionAllowed_priv();
