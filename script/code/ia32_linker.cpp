/*
 * Gives the fields in generated x86 code their final values, in two steps. LayOut finds or makes
 * what a relocation names, and may append a stub to the code; Patch then adds an address or a
 * distance to the field. Resolve looks things up without asking whether they exist, so LayOut must
 * have accepted a relocation before Patch gets it. Stubs are noted by their offsets in the code,
 * bare routines by real addresses.
 */
#include "script/code/ia32_glue.h"
#include "script/code/program_linker.h"
#include "script/runtime/built_ins.h"

namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr bool kHasPlainCalls = false;  // functions that are checked want an aligned stack
#else
constexpr bool kHasPlainCalls = true;
#endif

class IA32Linker : public ProgramLinker {
 public:
  IA32Linker(const CodeUnit& unit, const StringMap& runtime)
      : ProgramLinker(unit, runtime, ByteOrder::kLittleEndian) {}

 private:
  bool LayOut(const Relocation& relocation) override;
  void AddStub(std::uint32_t routine, const char* entry);
  bool Patch(const Relocation& relocation) override;
  std::uint32_t Resolve(const Relocation& relocation) const;
  bool Complete() override;

  StringMap mStubs;                                             // for routines of the library
  StringMap mBareRoutines;                                      // by their addresses, without one
  std::unordered_map<std::uint32_t, std::uint32_t> mHostStubs;  // by the function's address
};

bool IA32Linker::LayOut(const Relocation& relocation) {
  const auto& [kind, callee, name, hostAddress, offset] = relocation;
  if (kind == RelocationKind::kConstant) {
    LayOutConstant(name.View());
    return true;
  }
  if (kind == RelocationKind::kHostCall) {
    // The size is taken before the stub is emitted, so it is the stub's offset. A function that is
    // met again gets no second stub.
    if (mHostStubs.emplace(hostAddress, mCode.Size()).second) AddStub(hostAddress, kEnterHostName);
    return true;
  }
  if (callee == Callee::kLibrary) {
    const std::uint32_t* const address = mRuntime.Find(name.View());
    if (address && kind != RelocationKind::kData && !mStubs.Find(name.View()) &&
        !mBareRoutines.Find(name.View())) {
      const RoutineKind routine = kHasPlainCalls ? KindOfRoutine(name.View()) : RoutineKind::kAny;
      if (routine == RoutineKind::kBare) {
        mBareRoutines.Add(name, *address);
      } else {
        mStubs.Add(name, mCode.Size());
        AddStub(*address, routine == RoutineKind::kPlain ? kEnterPlainName : kEnterLibraryName);
      }
    }
    // Null, and so false, for a name that the runtime lacks.
    return address;
  }
  if (kind == RelocationKind::kData) return LayOutVariable(name);
  return mFunctions.Find(name.View());
}

// mov eax, routine; jmp entry
void IA32Linker::AddStub(std::uint32_t routine, const char* entry) {
  mCode.Emit8(0xB8);
  mCode.Emit32(routine);
  mCode.Emit8(0xE9);
  // The distance counts from behind the 4 bytes of the field. For a stub at 1000 the field is at
  // 1006, so an entry at 200 gives 200 - 1010 = -810.
  mCode.Emit32(*mFunctions.Find(entry) - (mCode.Size() + 4));
}

bool IA32Linker::Patch(const Relocation& relocation) {
  const std::uint32_t before = mCode.Read32At(relocation.offset);
  // Added, not written over, so that an offset already in the field counts: 4 there and an address
  // of 0x5000 give 0x5004.
  mCode.Write32At(relocation.offset, before + Resolve(relocation));
  return true;
}

// What to add to the field.
std::uint32_t IA32Linker::Resolve(const Relocation& relocation) const {
  const auto& [kind, callee, name, hostAddress, offset] = relocation;
  const bool isLibrary = callee == Callee::kLibrary;
  switch (kind) {
    case RelocationKind::kConstant:
      return AddressOf(mImage.constants.get()) + mConstants.at(name.View());
    case RelocationKind::kData:
      return isLibrary ? *mRuntime.Find(name.View())
                       : AddressOf(mImage.data.get()) + *mVariables.Find(name.View());
    case RelocationKind::kHostCall:
      // Both are offsets in the same code, so its address isn't needed.
      return mHostStubs.at(hostAddress) - (offset + 4);
    default: {
      const std::uint32_t code = AddressOf(mImage.code->Data());
      const std::uint32_t* const bare = isLibrary ? mBareRoutines.Find(name.View()) : nullptr;
      const std::uint32_t function =
          bare ? *bare : code + *(isLibrary ? mStubs : mFunctions).Find(name.View());
      // With the code at 0x10000, a function at offset 0x200 and the field at 0x50, a call gets
      // 0x10200 - 0x10054 = 0x1AC. Other kinds get the address itself.
      return kind == RelocationKind::kCall ? function - (code + offset + 4) : function;
    }
  }
}

bool IA32Linker::Complete() {
  // The main program must therefore stand first in the code.
  mImage.main = mImage.code->Data();
  mImage.gate = mImage.code->Data() + *mFunctions.Find(kGateName);
  return true;
}

}  // namespace

std::unique_ptr<ProgramLinker> MakeIA32Linker(const CodeUnit& unit, const StringMap& runtime) {
  return std::make_unique<IA32Linker>(unit, runtime);
}
