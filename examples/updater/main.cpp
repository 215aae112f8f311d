// Installs the software that movies needed and did not find:
//   updater
// The library asks its server for the packages, gets them, checks and installs them. What was installed is
// there when a program is started the next time. As "Kinemo Updater.app" in the library's extension folder,
// this program also does what others have left for it.
#include <kinemo/easy.h>

#include <cstdio>
#include <string>

namespace {

OSErr request(Word target, OSType selector) {
  KMMissingSoftwareRequest request{};
  request.version = 1;
  return KMReportMissingSoftware(target, &request, selector, requestBySelector);
}

// What a program has left for the updater is done once.
OSErr doWhatWasLeft(bool* wasThere) {
  OwnedHandle left;
  OSErr error = GetKinemoPreference('updt', left.out());
  const KMAtom updater = error == noErr ? KMFindChildByID(left, rootAtom, 'updt', 1, nullptr) : 0;
  const KMAtom operation = updater ? KMFindChildByID(left, updater, 'run!', 1, nullptr) : 0;
  *wasThere = operation != 0;
  if (!*wasThere) return error;
  OwnedHandle own;
  error = KMCopyAtom(left, operation, own.out());
  if (error == noErr) error = KMRemoveAtom(left, operation);
  if (error == noErr) error = SetKinemoPreference('updt', left);
  return error == noErr ? request(Handle{own}, 'dfop') : error;
}

OSErr installWhatIsMissing() {
  Handle names = nullptr;
  OSErr error = request(&names, 'gmpl');
  const OwnedHandle owned(names);
  if (error != noErr) return error;
  if (!names) {
    std::puts("Nothing is missing that the server has.");
    return noErr;
  }
  const char* const end = *names + GetHandleSize(names);
  for (const char* name = *names; name < end; name += 1 + static_cast<unsigned char>(*name))
    std::printf("installing %s\n", std::string(name + 1, static_cast<unsigned char>(*name)).c_str());
  return request(names, 'inpl');
}

}  // namespace

int main() {
  OSErr error = EnterMovies();
  // It is off at first: users decide whether they hear of missing software.
  const std::uint8_t isOn = 1;
  if (error == noErr) error = KMSetProcessProperty('kges', 'miss', sizeof isOn, &isOn);
  bool hadOrders = false;
  if (error == noErr) error = doWhatWasLeft(&hadOrders);
  if (error == noErr && !hadOrders) error = installWhatIsMissing();
  const std::string text = easy::textOf({error, "the software"});
  ExitMovies();
  if (error == resNotFound) {
    std::fprintf(stderr, "No server for missing software is named in the library's resources.\n");
  } else if (error != noErr) {
    std::fprintf(stderr, "%s\n", text.c_str());
  }
  return error == noErr ? 0 : 1;
}
