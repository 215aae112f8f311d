#include "kinemo/user_data.h"
#include "entry/enter.h"
#include "metadata/user_data.h"
#include "metadata/user_data_text.h"

UserData GetMovieUserData(Movie movie) { return enter(GetMovieUserData_priv, movie); }
UserData GetTrackUserData(Track track) { return enter(GetTrackUserData_priv, track); }
UserData GetMediaUserData(Media media) { return enter(GetMediaUserData_priv, media); }
OSErr NewUserData(UserData* userData) { return enter(NewUserData_priv, userData); }
OSErr NewUserDataFromHandle(Handle items, UserData* userData) {
  return enter(NewUserDataFromHandle_priv, items, userData);
}
OSErr DisposeUserData(UserData userData) { return enter(DisposeUserData_priv, userData); }
OSErr PutUserDataIntoHandle(UserData userData, Handle items) {
  return enter(PutUserDataIntoHandle_priv, userData, items);
}
std::int16_t CountUserDataType(UserData userData, OSType type) {
  return enter(CountUserDataType_priv, userData, type);
}
OSType GetNextUserDataType(UserData userData, OSType type) {
  return enter(GetNextUserDataType_priv, userData, type);
}
OSErr GetUserData(UserData userData, Handle data, OSType type, std::int32_t index) {
  return enter(GetUserData_priv, userData, data, type, index);
}
OSErr GetUserDataItem(UserData userData, void* data, std::int32_t size, OSType type, std::int32_t index) {
  return enter(GetUserDataItem_priv, userData, data, size, type, index);
}
OSErr PrivateGetUserDataItem(UserData userData, void* data, std::int32_t size, OSType type,
                             std::int32_t index) {
  return enter(PrivateGetUserDataItem_priv, userData, data, size, type, index);
}
OSErr SetUserDataItem(UserData userData, const void* data, std::int32_t size, OSType type,
                      std::int32_t index) {
  return enter(SetUserDataItem_priv, userData, data, size, type, index);
}
OSErr AddUserData(UserData userData, Handle data, OSType type) {
  return enter(AddUserData_priv, userData, data, type);
}
OSErr RemoveUserData(UserData userData, OSType type, std::int32_t index) {
  return enter(RemoveUserData_priv, userData, type, index);
}
OSErr CopyUserData(UserData from, UserData to, OSType mode) {
  return enter(CopyUserData_priv, from, to, mode);
}
OSErr CopyMovieUserData(Movie from, Movie to, OSType mode) {
  return enter(CopyMovieUserData_priv, from, to, mode);
}
OSErr CopyTrackUserData(Track from, Track to, OSType mode) {
  return enter(CopyTrackUserData_priv, from, to, mode);
}
OSErr CopyMediaUserData(Media from, Media to, OSType mode) {
  return enter(CopyMediaUserData_priv, from, to, mode);
}
OSErr AddUserDataText(UserData userData, Handle text, OSType type, std::int32_t index,
                      std::int16_t language) {
  return enter(AddUserDataText_priv, userData, text, type, index, language);
}
OSErr GetUserDataText(UserData userData, Handle text, OSType type, std::int32_t index,
                      std::int16_t language) {
  return enter(GetUserDataText_priv, userData, text, type, index, language);
}
OSErr RemoveUserDataText(UserData userData, OSType type, std::int32_t index, std::int16_t language) {
  return enter(RemoveUserDataText_priv, userData, type, index, language);
}
MRNumberRef KMCreateNumericKeyForOSTypePair(OSType first, OSType second) {
  return enter(KMCreateNumericKeyForOSTypePair_priv, first, second);
}
bool KMGetOSTypePairFromNumericKey(MRNumberRef key, OSType* first, OSType* second) {
  return enter(KMGetOSTypePairFromNumericKey_priv, key, first, second);
}
