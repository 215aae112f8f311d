// The packages of one run, which the dialogs let arrive one after the other.
#pragma once

#include <memory>
#include <vector>

#include "update/installing/install_package.h"

struct KMInstallPackageList {
  KMInstallPackageList() = default;
  ~KMInstallPackageList() {
    for (KMInstallPackage* package : packages) KMInstallDisposePackage(package);
  }
  KMInstallPackageList(const KMInstallPackageList&) = delete;
  KMInstallPackageList& operator=(const KMInstallPackageList&) = delete;

  KMInstallPackage* current() const { return downloaded < packages.size() ? packages[downloaded] : nullptr; }

  std::size_t downloaded = 0;    // how many are here
  std::int16_t diskProblem = 0;  // what to tell the user about the room on the disks; 0: there is enough
  bool isBlocked = false;        // nothing can be installed
  bool isNotAdministrator = false;
  std::vector<KMInstallPackage*> packages;
};
