// Looking for news and for newer software.
#pragma once

#include "kinemo/missing_software.h"

// Without a movie, one that may is chosen for the check when that is due. With a movie the check takes a
// step: nothing is waited for. The movie may be gone afterwards, because the user may have seen a dialog.
void DoMovieUpdateCheck_priv(Movie movie, std::uint32_t flags);
// When a movie goes, its check does.
void endUpdateCheck(Movie movie);

// At once, with a dialog.
void doMovieUpdateCheckSync(KMMissingSoftwareRequest* request);

// The server's list of packages. It may be NULL without an error, when there is no connection. Flag 1: the
// wait has a limit, and no dialog.
inline constexpr std::uint32_t updateListMustComeSoon = 0x1;
[[nodiscard]] OSErr getUpdateXML(Handle* text, KMMissingSoftwareRequest* request, std::uint32_t flags);

// Installs all that is newer there. The user's answer whether to be told of updates goes through the flag,
// which may be NULL.
[[nodiscard]] OSErr performFullUpdateFromServer(bool* dontNotify, KMMissingSoftwareRequest* request);

// Whether there is a connection, or the user wants to make one. Without a request the operation, if there is
// one, is left for the updater application.
inline constexpr std::uint32_t connectionErrorsAreQuiet = 0x2;
[[nodiscard]] OSErr GuaranteeConnectedToNetwork(bool* connected, KMMissingSoftwareRequest* request,
                                                OSType operation, bool* notifies, std::uint32_t flags);
