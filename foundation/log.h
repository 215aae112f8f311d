// What goes wrong unasked is told to the system's log: standard output belongs to the program, which may
// write data there.
#pragma once

// One line, made as printf makes it. Addresses in it lose the names and passwords of their users.
void logTrouble(const char* format, ...) __attribute__((format(printf, 1, 2)));
