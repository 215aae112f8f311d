#include "kinemo/controllers.h"
#include "entry/enter.h"
#include "movie/controllers.h"

ComponentInstance NewMovieController(Movie movie, const Rect* rect, std::uint32_t flags) {
  return enter(NewMovieController_priv, movie, rect, flags);
}
void DisposeMovieController(ComponentInstance controller) { enter(DisposeMovieController_priv, controller); }
OSErr SetMovieMovieControllerAssociationForIdleManager(Movie movie, ComponentInstance controller) {
  return enter(SetMovieMovieControllerAssociationForIdleManager_priv, movie, controller);
}

OSErr AddMovieExecuteWiredActionsProc(Movie movie, MovieExecuteWiredActionsUPP procedure, Word refCon) {
  return enter(AddMovieExecuteWiredActionsProc_priv, movie, procedure, refCon);
}
OSErr RemoveMovieExecuteWiredActionsProc(Movie movie, MovieExecuteWiredActionsUPP procedure, Word refCon) {
  return enter(RemoveMovieExecuteWiredActionsProc_priv, movie, procedure, refCon);
}
OSErr MovieExecuteWiredActions(Movie movie, std::int32_t flags, KMAtomContainer actions) {
  return enter(MovieExecuteWiredActions_priv, movie, flags, actions);
}

OSErr SetMovieParentTrack(Movie movie, Track track) { return enter(SetMovieParentTrack_priv, movie, track); }
OSErr GetMovieParentTrack(Movie movie, Track* track) { return enter(GetMovieParentTrack_priv, movie, track); }
OSErr GetMovieKMList(Movie movie, KMList* list) { return enter(GetMovieKMList_priv, movie, list); }
void ShowMovieInformation(Movie movie, ModalFilter filter, Word refCon) {
  enter(ShowMovieInformation_priv, movie, filter, refCon);
}

OSErr KMTempNewHandle(Size size, Handle* handle) { return enter(KMTempNewHandle_priv, size, handle); }
OSErr GetKMContextPropertyInfo(Word context, OSType propertyClass, OSType property, OSType* type,
                               std::uint32_t* size, std::uint32_t* flags) {
  return enter(GetKMContextPropertyInfo_priv, context, propertyClass, property, type, size, flags);
}
OSErr GetKMContextProperty(Word context, OSType propertyClass, OSType property, std::uint32_t size,
                           void* value, std::uint32_t* sizeUsed) {
  return enter(GetKMContextProperty_priv, context, propertyClass, property, size, value, sizeUsed);
}
OSErr SetKMContextProperty(Word context, OSType propertyClass, OSType property, std::uint32_t size,
                           const void* value) {
  return enter(SetKMContextProperty_priv, context, propertyClass, property, size, value);
}
