# For the scripts that build and run programs of the system, which source it when the packages are
# installed.
project=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd -P)

# What must stand before a 32-bit program for the kernel to run it: an emulator, or nothing.
emulator=()
/lib/ld-linux.so.2 --version >/dev/null 2>&1 || emulator=(qemu-i386)

# build <preset> [<option of cmake --build>...]
# Begins anew if the project's folder was moved since the last time.
build() {
  local folder=$project/build/$1 fresh=()
  if [ -e "$folder/CMakeCache.txt" ] &&
    ! grep -qxF "CMAKE_HOME_DIRECTORY:INTERNAL=$project" "$folder/CMakeCache.txt"; then
    fresh=(--fresh)
  fi
  cmake -S "$project" --preset "$1" "${fresh[@]}" && cmake --build "$folder" "${@:2}"
}
