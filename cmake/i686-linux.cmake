# Everything here is 32-bit x86: the plug-ins, their host and generated code share one process.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR i686)
set(CMAKE_C_COMPILER i686-linux-gnu-gcc)
set(CMAKE_CXX_COMPILER i686-linux-gnu-g++)
set(CMAKE_LIBRARY_ARCHITECTURE i386-linux-gnu)

# Some kernels don't run 32-bit programs; an emulator does it there.
execute_process(COMMAND /lib/ld-linux.so.2 --version RESULT_VARIABLE cannotRun
  OUTPUT_QUIET ERROR_QUIET)
if(cannotRun)
  set(CMAKE_CROSSCOMPILING_EMULATOR qemu-i386)
endif()
