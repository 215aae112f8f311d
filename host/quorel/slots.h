// The numbers of components and instances: each is a place in a fixed table with the count of how often the
// place was used. A number that is out of date is recognised, and reading the table takes no lock.
#pragma once

#include <atomic>

#include "host/component_call.h"

struct ComponentRecord;

// What a number stands for; record NULL: nothing (any more).
struct ComponentTarget {
  ComponentRecord* record;
  Word storage;
};
ComponentTarget lookUp(ComponentInstance number);

// A number for the record; NULL when the table is full.
ComponentInstance takeNumber(ComponentRecord* record);
void giveBackNumber(ComponentInstance number);

// True for the one caller that may close the instance.
bool beginClosing(ComponentInstance instance);

// These do nothing, and answer nothing, for a number that is out of date.
void setStorage(ComponentInstance instance, Word storage);
void setInstanceError(ComponentInstance instance, OSErr error);
[[nodiscard]] OSErr instanceError(ComponentInstance instance);
