// The ways between C++ and generated code, whose conventions differ in what r2 and a frame's first
// words mean.
#include "bridge.h"

#include "script/runtime/routine_entry.h"

extern "C" {

// What the system keeps in r2. The tests have one thread.
std::uint32_t systemR2;

void PowerPCAdapt(powerpc::Adapter adapter, powerpc::Registers& registers,
                  const std::uint32_t* memory) {
  adapter(registers, memory);
}
}

asm(R"(
  .text
  .globl PowerPCThunk, PowerPCGate

# The adapter is in r2. The caller's frame has room for the return address at 8, and its parameter
# area at 24.
PowerPCThunk:
  mflr 0
  stw 0,8(1)
  mr 11,2
  stwu 1,-192(1)
  stw 3,16(1)
  stw 4,20(1)
  stw 5,24(1)
  stw 6,28(1)
  stw 7,32(1)
  stw 8,36(1)
  stw 9,40(1)
  stw 10,44(1)
  stfd 1,48(1)
  stfd 2,56(1)
  stfd 3,64(1)
  stfd 4,72(1)
  stfd 5,80(1)
  stfd 6,88(1)
  stfd 7,96(1)
  stfd 8,104(1)
  stfd 9,112(1)
  stfd 10,120(1)
  stfd 11,128(1)
  stfd 12,136(1)
  stfd 13,144(1)
  lis 2,systemR2@ha
  lwz 2,systemR2@l(2)
  mr 3,11
  addi 4,1,16
  addi 5,1,192+24
  bl PowerPCAdapt
  lwz 3,16(1)
  lfd 1,48(1)
  addi 1,1,192
  lwz 0,8(1)
  mtlr 0
  blr

# (descriptor, argument). The frame has the words that a called function of the program writes to.
PowerPCGate:
  mflr 0
  stw 0,4(1)
  stwu 1,-64(1)
  stw 2,60(1)
  lis 5,systemR2@ha
  stw 2,systemR2@l(5)
  lwz 0,0(3)
  lwz 2,4(3)
  mtctr 0
  mr 3,4
  bctrl
  lwz 2,60(1)
  addi 1,1,64
  lwz 0,4(1)
  mtlr 0
  blr
)");
