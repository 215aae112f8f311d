// What image sequences there are, for whoever looks with a debugger.
#pragma once

// The chains of codecs, as clients can ask for them, to the standard output.
void printCodecChains();

// The records themselves, and whether they are linked rightly, to the standard error.
void codecseq();
