#!/usr/bin/env bash
# Installs the Debian packages that the build needs, and those named here, as far as they are missing.
set -euo pipefail
command=("$(cd "$(dirname "$0")" && pwd)/$(basename "$0")" "$@")

install_packages() {
  local missing=() as_root=()
  for package in "$@"; do
    [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] ||
      missing+=("$package")
  done
  [ ${#missing[@]} -gt 0 ] || return 0

  if [ "$(id -u)" != 0 ]; then
    if ! command -v sudo >/dev/null; then
      echo "These packages are missing: ${missing[*]}"
      echo "To install them, run this as root: ${command[*]@Q}"
      exit 1
    fi
    as_root=(sudo)
  fi
  echo "Installing missing packages: ${missing[*]}"
  "${as_root[@]}" dpkg --add-architecture i386
  "${as_root[@]}" apt-get update -q
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -qy "${missing[@]}"
}

install_packages g++-i686-linux-gnu cmake ninja-build zlib1g-dev:i386 libjpeg62-turbo-dev:i386 \
  libedit-dev:i386 libexpat1-dev:i386 libpcre3-dev:i386 libgtest-dev:i386 libstdc++6:i386 \
  libasan8:i386 libubsan1:i386 "$@"
# A kernel without support for 32-bit programs needs an emulator to run them. Before their packages
# are there, none runs anywhere.
/lib/ld-linux.so.2 --version >/dev/null 2>&1 || install_packages qemu-user
