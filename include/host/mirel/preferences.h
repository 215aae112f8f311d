// What the user has set for all programs or for one.
#pragma once

#include "host/mirel/object.h"
#include "host/mirel/string.h"

extern "C" {

// The value of a setting, or NULL when it has none.
//
// "VelmarLanguages" is an array of the user's languages, the preferred one first, whatever the application:
// LANGUAGE, else LC_ALL, LC_MESSAGES or LANG, each name without its encoding ("de_DE").
//
// Every other key is a string from the file in the user's preferences folder that has the application's name
// and lines "key = value". An application of NULL stands for the running program.
MRTypeRef MRCopyPreference(MRStringRef key, MRStringRef application);
}
