#include "moviefile/file_preview.h"
#include "moviefile/movie_reader.h"
#include "moviefile/movie_status.h"
#include "moviefile/open_files.h"
#include "moviefile/security_policy.h"
#include "pending/dialogs.h"

// No file can be open yet.
OSErr RemoveFileFromGlobals_priv(OpenFileRecord*) { return -2021; }

bool KMSecurityPolicyCanUseDataRef(KMSecurityPolicy, Handle, OSType, std::int32_t* status) {
  if (status) *status = 0;
  return true;
}

void StandardGetFilePreview(FileFilter filter, std::int16_t, const OSType*, StandardFileReply* reply) {
  reply->good = dialogAnswers.open && dialogAnswers.open(filter, &reply->file);
}

KMSecurityPolicy KMSecurityPolicyRetain(KMSecurityPolicy policy) { return policy; }
void KMSecurityPolicyRelease(KMSecurityPolicy) {}
OSErr KMSecurityPolicySetProperty(KMSecurityPolicy, OSType, OSType, std::uint32_t, const void*) { return 0; }

OSErr GetPublicMovie_priv(PublicMovieReadState*, Movie) { return 0; }
void invalidateMovieTimeTableValidityInfo(Movie) {}
void disposeDataRefTimeTables_priv(Handle, Handle, std::int32_t) {}
void notifyTimeTablesOfRateOrTimeChange(Movie) {}
void mvReleaseMovieStatusObject(Movie) {}
