// Whether the library may ask the user something; described in kinemo/user_interaction.h.
#pragma once

#include "kinemo/types.h"
#include "kinemo/user_interaction.h"

std::int32_t KMBeginUserInteractionSuppression_priv();
void KMEndUserInteractionSuppression_priv(std::int32_t before);
bool KMIsUserInteractionAllowed_priv();
bool KMIsUserInteractionAllowed2_priv();

// As long as it lives the thread shows nothing, if the movie was opened without the user.
class UserIsLeftAlone {
 public:
  explicit UserIsLeftAlone(Movie movie);
  ~UserIsLeftAlone();
  UserIsLeftAlone(const UserIsLeftAlone&) = delete;
  UserIsLeftAlone& operator=(const UserIsLeftAlone&) = delete;

 private:
  const bool isNeeded_;
  const std::int32_t before_;
};
