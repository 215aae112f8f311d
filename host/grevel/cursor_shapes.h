// The shape of the cursor, for those who know whether it is seen.
#pragma once

void showArrow();
