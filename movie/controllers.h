// Movie controllers, wired actions and small services inside the library. The calls are described in
// kinemo/controllers.h.
#pragma once

#include "kinemo/controllers.h"
#include "kinemo/types.h"

// Answers the instance itself and no error code, so the result is all that a caller can test here.
ComponentInstance NewMovieController_priv(Movie movie, const Rect* rect, std::uint32_t flags);
void DisposeMovieController_priv(ComponentInstance controller);
[[nodiscard]] OSErr SetMovieMovieControllerAssociationForIdleManager_priv(Movie movie,
                                                                          ComponentInstance controller);

[[nodiscard]] OSErr AddMovieExecuteWiredActionsProc_priv(Movie movie, MovieExecuteWiredActionsUPP procedure,
                                                         Word refCon);
// Takes the refCon as well as the procedure, so whoever adds one should keep both for this call.
[[nodiscard]] OSErr RemoveMovieExecuteWiredActionsProc_priv(Movie movie,
                                                            MovieExecuteWiredActionsUPP procedure,
                                                            Word refCon);
// The actions come as an atom container, and the result tells of errors only.
[[nodiscard]] OSErr MovieExecuteWiredActions_priv(Movie movie, std::int32_t flags, KMAtomContainer actions);

[[nodiscard]] OSErr SetMovieParentTrack_priv(Movie movie, Track track);
// The track comes back through the pointer, apart from the error, which must be looked at first.
[[nodiscard]] OSErr GetMovieParentTrack_priv(Movie movie, Track* track);
[[nodiscard]] OSErr GetMovieKMList_priv(Movie movie, KMList* list);
void ShowMovieInformation_priv(Movie movie, ModalFilter filter, Word refCon);

[[nodiscard]] OSErr KMTempNewHandle_priv(Size size, Handle* handle);
// Tells type, size and flags without the value, so a caller can learn how large a buffer the next
// call needs.
[[nodiscard]] OSErr GetKMContextPropertyInfo_priv(Word context, OSType propertyClass, OSType property,
                                                  OSType* type, std::uint32_t* size, std::uint32_t* flags);
// `size` is the room at `value`; `sizeUsed` reports separately how much of it was filled.
[[nodiscard]] OSErr GetKMContextProperty_priv(Word context, OSType propertyClass, OSType property,
                                              std::uint32_t size, void* value, std::uint32_t* sizeUsed);
// Here `size` is the length of the value handed in, which is only read.
[[nodiscard]] OSErr SetKMContextProperty_priv(Word context, OSType propertyClass, OSType property,
                                              std::uint32_t size, const void* value);
