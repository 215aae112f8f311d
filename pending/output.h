// While there are no visual contexts, a test can say what they answer.
#pragma once

#include "kinemo/types.h"

struct OutputAnswers {
  TimeRecord lastShownTime{};  // the movie time of the picture that was shown last
};
extern OutputAnswers outputAnswers;
