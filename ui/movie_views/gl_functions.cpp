/*
 * Looks up functions by name in the host's bundles and hands them out as tables of pointers. The
 * lookup runs in the initializer of a static local variable, so it happens on the first call, and
 * C++ makes other threads that arrive meanwhile wait for it. Callers must test a pointer before
 * they use it.
 */
#include "ui/movie_views/gl_functions.h"

#include "host/mirel/bundle.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"

namespace {

class Functions {
 public:
  explicit Functions(MRStringRef bundle) : bundle_(MRBundleFind(bundle)) {}

  // Function is deduced from the pointer passed in, and the cast checks nothing, so the type
  // declared in the table must match the function of that name.
  template <typename Function>
  void find(const char* name, Function* function) const {
    const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, name, encodingASCII));
    *function = reinterpret_cast<Function>(MRBundleGetFunction(bundle_, text));
  }

 private:
  const MRBundleRef bundle_;  // stays
};

}  // namespace

const VGLFunctions& windowedGL() {
  static const VGLFunctions found = [] {
    const Functions bundle(MRLiteral("velmar.vgl"));
    VGLFunctions all{};
    bundle.find("vglChoosePixelFormat", &all.choosePixelFormat);
    bundle.find("vglDestroyPixelFormat", &all.destroyPixelFormat);
    bundle.find("vglCreateContext", &all.createContext);
    bundle.find("vglDestroyContext", &all.destroyContext);
    bundle.find("vglUpdateContext", &all.updateContext);
    bundle.find("vglSetDrawable", &all.setDrawable);
    bundle.find("vglSetCurrentContext", &all.setCurrentContext);
    bundle.find("vglSwapBuffers", &all.swapBuffers);
    bundle.find("vglEnable", &all.enable);
    bundle.find("vglSetInteger", &all.setInteger);
    bundle.find("vglGetError", &all.getError);
    bundle.find("vglGetPVLContext", &all.getPVLContext);
    bundle.find("vglGetPVLPixelFormat", &all.getPVLPixelFormat);
    return all;
  }();
  return found;
}

const PVLFunctions& plainGL() {
  static const PVLFunctions found = [] {
    const Functions bundle(MRLiteral("velmar.opengl"));
    PVLFunctions all{};
    bundle.find("PVLChoosePixelFormat", &all.choosePixelFormat);
    bundle.find("PVLDestroyPixelFormat", &all.destroyPixelFormat);
    bundle.find("PVLGetCurrentContext", &all.getCurrentContext);
    bundle.find("PVLSetCurrentContext", &all.setCurrentContext);
    return all;
  }();
  return found;
}

// The pointer is kept but the function is asked on each call, so a changed scale is followed.
// Without the function the factor is 1, and 320 units stay 320 pixels.
float scaleFactor() {
  static float (*const get)() = [] {
    float (*found)() = nullptr;
    Functions(MRLiteral("velmar.Ferrow")).find("UXGetScaleFactor", &found);
    return found;
  }();
  return get ? get() : 1;
}
