// Each test has a process of its own, and so a fresh library, also when somebody starts the whole program.
#pragma once

// Whether the arguments choose a single test by its name, as ctest does.
bool choosesOneTest(int count, char** arguments);

// Runs this program once for each test that the arguments choose. Answers the program's result.
int runEachAlone(int count, char** arguments);
