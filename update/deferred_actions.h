// What components do when the present work is over; kinemo/missing_software.h describes the call.
//
// The list has an atom 'mi$$' for each action: 'book' (not 0: it has had its turn), 'flag', 'loct' and 'locd'
// (kind and bytes of the locator), 'prmt' and 'prmd' (those of the parameter).
#pragma once

#include "kinemo/missing_software.h"
#include "update/missing/missing_list.h"

[[nodiscard]] OSErr KMAddDeferredAction_priv(std::uint32_t flags, OSType locatorKind, Word locator,
                                             OSType parameterKind, Word parameter);
// Runs those that are there, and removes them. What is added meanwhile waits for the next time.
void runDeferredActions();

// Leaves an operation for the updater application, and opens that. fnfErr: it is not installed. The data of
// 'inpf' are FSSpecs.
[[nodiscard]] OSErr SendDeferredOperationToUpdaterApp(OSType operation, Handle data);
// The files of such an operation that are still there, as a new handle of FSSpecs.
[[nodiscard]] OSErr getDeferredFiles(KMAtomContainer container, KMAtom operation, Handle* files);
