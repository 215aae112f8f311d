// What assistive programs ask of a view, and have it do: events for the view's target. A view that does not
// answer is not seen by them.
#pragma once

#include "host/mirel/string.h"
#include "host/views.h"

inline constexpr EventType
    // The value of the attribute `attributeNameParameter` goes into `attributeValueParameter`. Every view has
    // "AXRole" and, in the user's words, "AXRoleDescription".
    accessibleAttribute{accessibilityEvents, 22},
    // The handler appends its actions' names to the array in `actionNamesParameter`.
    accessibleActionNames{accessibilityEvents, 41},
    // Carries out the action `actionNameParameter`.
    accessibleActionPerformed{accessibilityEvents, 42},
    // What the action `actionNameParameter` does, in the user's words, takes the place of the text in the
    // mutable string `actionDescriptionParameter`.
    accessibleActionDescription{accessibilityEvents, 44};
// All of stringType.
inline constexpr OSType attributeNameParameter = 'atnm', attributeValueParameter = 'atvl',
                        actionNamesParameter = 'acns', actionNameParameter = 'acnm',
                        actionDescriptionParameter = 'acds';

// The words for usual roles and actions, a new reference; NULL for others. The second role may be NULL.
extern "C" MRStringRef UXCopyAccessibilityRoleDescription(MRStringRef role, MRStringRef subrole);
extern "C" MRStringRef UXCopyAccessibilityActionDescription(MRStringRef action);
