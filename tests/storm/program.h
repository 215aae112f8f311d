// One program that plays, edits, disposes, attaches and quits at random, on several threads.
#pragma once

void runProgram(unsigned seed);
