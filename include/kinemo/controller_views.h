// What a movie controller needs to know when its bar lies in a view instead of a window's port: for programs
// that hand it these procedures, and for controllers that call them.
#pragma once

#include "host/types.h"

// For MCSetControllerNeedsDisplayCallback. A part of the bar has changed, in the coordinates of the
// controller's bounds. `now`: the user waits for it. The view has the bar drawn with
// MCDrawControllerWithPVContext.
using ControllerNeedsDisplayProcedure = void (*)(float x, float y, float width, float height, Word refCon,
                                                 bool now);

enum ControllerView : std::uint32_t { inNoControllerView = 0, inControllerBar = 1, inControllerMovie = 2 };
enum ControllerTranslation : std::uint32_t {
  translateFromWindow = 1,  // `point` lies in the window's content
  translateMouse = 2,       // where the mouse is now
  translateToScreen = 3,    // `point` lies in the view `which`
};
// For MCSetViewTranslationCallback. The first two look for the point in the view that `which` names, and say
// there in which one it lies.
using ControllerTranslationProcedure = OSErr (*)(std::uint32_t kind, std::uint32_t* which, Point* point,
                                                 Word refCon);
