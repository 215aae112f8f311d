// Whether the library may ask the user something; described in kinemo/user_interaction.h.
#pragma once

#include "kinemo/user_interaction.h"

std::int32_t KMBeginUserInteractionSuppression_priv();
void KMEndUserInteractionSuppression_priv(std::int32_t before);
bool KMIsUserInteractionAllowed_priv();
bool KMIsUserInteractionAllowed2_priv();
