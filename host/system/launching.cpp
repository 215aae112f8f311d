/*
 * Starts other programs. Applications, documents and web addresses are opened and left to
 * themselves, while RunProgram waits and hands back how its program ended. Either way a new
 * process comes from start(), and the child is waited for, on a service thread when the caller
 * does not wait. While a LaunchRecorder is registered, the LSOpen calls only note what they would
 * have opened; RunProgram does not look at it and still starts its program.
 */
#include "host/launching.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/auxv.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "host/errors.h"
#include "host/plain_locale.h"
#include "host/system.h"

extern char** environ;

namespace {

// Not owned: the recorder enters itself here and the end of any recorder sets this back to null.
LaunchRecorder* recorder = nullptr;

constexpr char desktopOpener[] = "xdg-open";

OSErr start(const std::string& program, std::span<const std::string> arguments, pid_t* process) {
  // The pointers lead into the caller's strings, which must stay unchanged until the spawn is
  // done. The program's name comes first as argument 0, and a null pointer ends the list.
  std::vector<char*> pointers{const_cast<char*>(program.c_str())};
  for (const std::string& each : arguments) pointers.push_back(const_cast<char*>(each.c_str()));
  pointers.push_back(nullptr);
  // The environment is the user's, and says where programs are found. So what a program with special rights
  // starts has only those of the user.
  posix_spawnattr_t rights;
  if (const int error = posix_spawnattr_init(&rights)) return errorFromErrno(error);
  if (getauxval(AT_SECURE) != 0) posix_spawnattr_setflags(&rights, POSIX_SPAWN_RESETIDS);
  // Gives back the error number itself instead of setting errno. A name without a slash, such as
  // the opener's, is searched for along PATH.
  const int error = posix_spawnp(process, program.c_str(), nullptr, &rights, pointers.data(), environ);
  posix_spawnattr_destroy(&rights);
  return errorFromErrno(error);
}

// Returns the exit code, or -1 when a signal ended the program or it cannot be waited for. A wait
// that a signal handler interrupts is begun again.
int waitFor(pid_t process) {
  int status = 0;
  while (waitpid(process, &status, 0) < 0) {
    if (errno != EINTR) return -1;
  }
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

OSErr startAndForget(const std::string& program, const std::vector<std::string>& arguments) {
  if (recorder) {
    // For the opener, what counts is the thing to be opened. Both callers that use it pass one
    // argument, so back() has something to return.
    recorder->opened.push_back(program == desktopOpener ? arguments.back() : program);
    return noErr;
  }
  pid_t process = 0;
  const OSErr error = start(program, arguments, &process);
  if (error == noErr)  // or it would stay as a dead entry
    StartServiceThread([](Word started) { waitFor(started.to<pid_t>()); }, process);
  return error;
}

OSErr pathOf(const FSRef* item, std::string* path) {
  char text[4096];
  const OSErr error = FSRefMakePath(item, text, sizeof text);
  if (error == noErr) *path = text;
  return error;
}

}  // namespace

OSErr LSOpenApplication(const FSRef* application, std::span<const std::string> arguments) {
  return withoutExceptions([&] {
    std::string path;
    const OSErr error = pathOf(application, &path);
    return error != noErr ? error : startAndForget(path, {arguments.begin(), arguments.end()});
  });
}

OSErr LSOpenDocument(const FSRef* document) {
  return withoutExceptions([&] {
    std::string path;
    const OSErr error = pathOf(document, &path);
    return error != noErr ? error : startAndForget(desktopOpener, {path});
  });
}

OSErr LSOpenURL(const char* url) {
  return withoutExceptions([&]() -> OSErr {
    constexpr const char* schemes[] = {"http://", "https://"};
    for (const char* scheme : schemes) {
      // Only the two web schemes get as far as the opener; a null address or any other scheme ends
      // in paramErr.
      if (url && beginsWithoutCase(url, scheme)) return startAndForget(desktopOpener, {url});
    }
    return paramErr;
  });
}

OSErr LSFindApplicationForInfo(OSType, MRStringRef, FSRef*) { return fnfErr; }

OSErr RunProgram(const std::string& program, std::span<const std::string> arguments, int* status) {
  return withoutExceptions([&] {
    pid_t process = 0;
    const OSErr error = start(program, arguments, &process);
    // Written only if the program was started; otherwise the caller's value stays.
    if (error == noErr) *status = waitFor(process);
    return error;
  });
}

LaunchRecorder::LaunchRecorder() { recorder = this; }
LaunchRecorder::~LaunchRecorder() { recorder = nullptr; }
