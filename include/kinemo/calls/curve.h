// Curves: paths as effects and sprites use them.
#pragma once

#include "kinemo/calls/call.h"

// Declares operations 256 to 273, with which a client builds and measures paths, packs them as
// atoms into a vector stream and draws them. Nearly every parameter is a plain Word, so the
// compiler can't catch a mix-up: CurveInsertPointIntoPath and CurveSetPathPoint take the same
// list, four Words and a bool, and differ only in the selector, 261 against 262. Drawing has its
// own setup and teardown calls around CurveDrawPath.
KINEMO_CALL(  256, CurveGetLength,                   Word, Word, Word)
KINEMO_CALL(  257, CurveLengthToPoint,               Word, Word, Word, Word, Word)
KINEMO_CALL(  258, CurveNewPath,                     Word)
KINEMO_CALL(  259, CurveCountPointsInPath,           Word, Word, Word)
KINEMO_CALL(  260, CurveGetPathPoint,                Word, Word, Word, Word, Word)
KINEMO_CALL(  261, CurveInsertPointIntoPath,         Word, Word, Word, Word, bool)
KINEMO_CALL(  262, CurveSetPathPoint,                Word, Word, Word, Word, bool)
KINEMO_CALL(  263, CurveGetNearestPathPoint,         Word, Word, Word, Word, Word)
KINEMO_CALL(  264, CurvePathPointToLength,           Word, Word, Word, Word, Word)
KINEMO_CALL(  265, CurveCreateVectorStream,          Word)
KINEMO_CALL(  266, CurveAddAtomToVectorStream,       Word, Word, Word, Word)
KINEMO_CALL(  267, CurveAddPathAtomToVectorStream,   Word, Word)
KINEMO_CALL(  268, CurveAddZeroAtomToVectorStream,   Word)
KINEMO_CALL(  269, CurveGetAtomDataFromVectorStream, Word, Word, Word, Word)
KINEMO_CALL(  270, CurveFindFirstXY,                 Word, Word, bool, Word)
KINEMO_CALL(  271, CurveDrawPathSetup,               Word, Word, Word)
KINEMO_CALL(  272, CurveDrawPathTeardown,            Word)
KINEMO_CALL(  273, CurveDrawPath,                    Word)
