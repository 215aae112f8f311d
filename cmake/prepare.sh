# Sourced by ./test and ./demo: installs what is missing and sets up the compiler cache.

# What the library itself is built with. Without the packages of curl and OpenSSL it would open nothing from
# servers, without those of SDL show nothing, without that of TIFF open no compressed pictures of this kind, and without
# the last four draw all text in its one built-in face.
library_packages=(cmake ninja-build ccache g++ python3 libexpat1-dev zlib1g-dev libsdl2-dev libssl-dev
                  libcurl4-openssl-dev libtiff-dev libfreetype-dev libharfbuzz-dev libfribidi-dev libfontconfig-dev)

prepare() {
  local missing=()
  for package in "$@"; do
    dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
  done
  if [ ${#missing[@]} -gt 0 ]; then
    local root=""
    [ "$(id -u)" = 0 ] || root=sudo
    if [ "$root" ] && ! command -v sudo >/dev/null; then
      echo "Root has to do this first: apt install ${missing[*]}" >&2
      exit 1
    fi
    echo "Installing ${missing[*]}"
    $root apt-get update -qq
    DEBIAN_FRONTEND=noninteractive $root apt-get -o DPkg::Lock::Timeout=300 install -y -qq --no-install-recommends \
      "${missing[@]}" >/dev/null
  fi
}

configure() {
  cmake --preset "$1" >"/tmp/kinemo-configure.$$" 2>&1 || { cat "/tmp/kinemo-configure.$$"; rm -f "/tmp/kinemo-configure.$$"; return 1; }
  rm -f "/tmp/kinemo-configure.$$"
}
