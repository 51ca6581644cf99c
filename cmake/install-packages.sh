#!/usr/bin/env bash
# Installs the Debian packages that the build needs, and those named here, as far as they are missing.
set -euo pipefail

packages=(g++-i686-linux-gnu cmake ninja-build zlib1g-dev:i386 libjpeg62-turbo-dev:i386
  libedit-dev:i386 libexpat1-dev:i386 libpcre3-dev:i386 libgtest-dev:i386 libstdc++6:i386
  libasan8:i386 libubsan1:i386 "$@")
# A kernel without support for 32-bit programs needs an emulator to run them.
/lib/ld-linux.so.2 --version >/dev/null 2>&1 || packages+=(qemu-user)
missing=()
for package in "${packages[@]}"; do
  [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] ||
    missing+=("$package")
done
[ ${#missing[@]} -gt 0 ] || exit 0

as_root=()
[ "$(id -u)" = 0 ] || as_root=(sudo)
echo "Installing missing packages: ${missing[*]}"
"${as_root[@]}" dpkg --add-architecture i386
"${as_root[@]}" apt-get update -q
"${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -qy "${missing[@]}"
