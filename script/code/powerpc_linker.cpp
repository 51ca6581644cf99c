/*
 * Links a unit for PowerPC by filling in the steps that ProgramLinker leaves open. Merging adds
 * the pointer glue and the main program's descriptor; laying out gives words behind the variables
 * to descriptors and addresses; patching writes the words' offsets from r2 into instructions.
 * mWords joins the steps: it notes what a word will hold, and its index stands for the place.
 * Complete turns the notes into addresses, which takes the final blocks of the image.
 */
#include <vector>

#include "script/code/powerpc_glue.h"
#include "script/code/program_linker.h"

namespace {

constexpr std::uint32_t kNop = 0x60000000;

// How far a field of 26 bits reaches from its branch.
constexpr std::int32_t kBranchReach = 0x2000000;

class PowerPCLinker : public ProgramLinker {
 public:
  PowerPCLinker(const CodeUnit& unit, const StringMap& runtime)
      : ProgramLinker(unit, runtime, ByteOrder::kBigEndian) {}

 private:
  // An address that stands behind the variables.
  struct FixedWord {
    enum class Base { kNone, kCode, kData, kConstants } base;
    std::uint32_t offset;
  };

  void MergeFunctions() override;
  bool LayOut(const Relocation& relocation) override;
  bool LayOutDescriptor(const ScriptString& function);
  bool LayOutRoutine(const ScriptString& routine);
  void LayOutText(std::string_view text);
  void AddStub(const ScriptString& routine);
  std::uint32_t AddWord(FixedWord word);

  bool Patch(const Relocation& relocation) override;
  bool PatchCall(const Relocation& relocation);
  std::uint32_t FindInData(const Relocation& relocation) const;
  bool Complete() override;
  std::uint32_t ValueOf(const FixedWord& word) const;

  std::vector<FixedWord> mWords;
  // Indexes of words: the descriptors of functions, by link name; the addresses of routines'
  // descriptors; the addresses of texts.
  StringMap mDescriptors;
  StringMap mRoutines;
  // The keys only view the texts, so the bytes must outlive this map.
  std::unordered_map<std::string_view, std::uint32_t> mTexts;
  StringMap mStubs;  // for routines that are called by name
};

void PowerPCLinker::MergeFunctions() {
  ProgramLinker::MergeFunctions();
  RelocatableCode glue(ByteOrder::kBigEndian, kPointerGlueName);
  glue.Emit32(0x800C0000);  // lwz r0,0(r12)
  glue.Emit32(0x90410014);  // stw r2,20(r1)
  glue.Emit32(0x7C0903A6);  // mtctr r0
  glue.Emit32(0x804C0004);  // lwz r2,4(r12)
  glue.Emit32(0x4E800420);  // bctr
  AddFunction(glue);
  // Laid out even if no relocation names the main program, because Complete needs it. The
  // functions must be merged before, since their offsets are looked up here.
  LayOutDescriptor(kMainFunctionName);
}

bool PowerPCLinker::LayOut(const Relocation& relocation) {
  const auto& [kind, callee, name, hostAddress, offset] = relocation;
  const bool isLibrary = callee == Callee::kLibrary;
  switch (kind) {
    case RelocationKind::kConstant:
      LayOutText(name.View());
      return true;
    case RelocationKind::kData:
      return LayOutVariable(name);
    case RelocationKind::kAddress:
      return isLibrary ? LayOutRoutine(name) : LayOutDescriptor(name);
    case RelocationKind::kCall:
      // A function of the program needs no word, but it must exist: false means that it doesn't.
      if (!isLibrary) return mFunctions.Find(name.View());
      // One stub serves all calls of a routine. It is appended to the code and brings a relocation
      // of its own, for the routine's address.
      if (!mStubs.Find(name.View())) AddStub(name);
      return true;
    default:
      return Check(false, "minilinker");
  }
}

bool PowerPCLinker::LayOutDescriptor(const ScriptString& function) {
  const std::uint32_t* const offset = mFunctions.Find(function.View());
  if (offset && !mDescriptors.Find(function.View())) {
    // The two words must be neighbours, code first: the glue reads the address at 0(r12) and r2 at
    // 4(r12). The index of the first stands for the pair.
    mDescriptors.Add(function, AddWord({FixedWord::Base::kCode, *offset}));
    AddWord({FixedWord::Base::kData, 0});
  }
  return offset;
}

bool PowerPCLinker::LayOutRoutine(const ScriptString& routine) {
  const std::uint32_t* const descriptor = mRuntime.Find(routine.View());
  if (descriptor && !mRoutines.Find(routine.View())) {
    // The runtime's table gives the descriptor's address itself, so no base is added.
    mRoutines.Add(routine, AddWord({FixedWord::Base::kNone, *descriptor}));
  }
  return descriptor;
}

void PowerPCLinker::LayOutText(std::string_view text) {
  // Must come first, as mConstants.at below reads the offset that the text gets here.
  LayOutConstant(text);
  if (mTexts.contains(text)) return;
  mTexts.emplace(text, AddWord({FixedWord::Base::kConstants, mConstants.at(text)}));
}

// Calls a routine by its descriptor.
void PowerPCLinker::AddStub(const ScriptString& routine) {
  mStubs.Add(routine, mCode.Size());
  mCode.AddRelocation({RelocationKind::kAddress, Callee::kLibrary, routine});
  // Patch gives this the opcode of lwz, which it has already, and fills in the displacement.
  mCode.Emit32(0x81820000);  // lwz r12,0(r2)
  mCode.Emit32(0x90410014);  // stw r2,20(r1)
  mCode.Emit32(0x800C0000);  // lwz r0,0(r12)
  mCode.Emit32(0x804C0004);  // lwz r2,4(r12)
  mCode.Emit32(0x7C0903A6);  // mtctr r0
  // Jumps without touching the link register, so the routine returns straight to the stub's
  // caller, where r2 is restored.
  mCode.Emit32(0x4E800420);  // bctr
}

std::uint32_t PowerPCLinker::AddWord(FixedWord word) {
  mWords.push_back(word);
  // Complete writes the words in the order of mWords, so this count must grow in step with it.
  return mFixedWords++;
}

bool PowerPCLinker::Patch(const Relocation& relocation) {
  if (relocation.kind == RelocationKind::kCall) return PatchCall(relocation);
  const std::uint32_t place = FindInData(relocation);
  std::uint32_t word = mCode.Read32At(relocation.offset);
  // The word in the data has a routine's address; a function's descriptor lies there itself. So the
  // generator's addi becomes lwz.
  if (relocation.kind == RelocationKind::kAddress && relocation.callee == Callee::kLibrary) {
    // Keeps the registers and replaces the six bits of the opcode: addi r12,r2,0 is 0x39820000 and
    // becomes 0x81820000, lwz r12,0(r2).
    word = (word & 0x03FFFFFF) | 0x80000000;
  }
  // The OR needs an empty displacement field, and a place below 0x8000, since the field is signed.
  mCode.Write32At(relocation.offset, word | place);
  return true;
}

bool PowerPCLinker::PatchCall(const Relocation& relocation) {
  const auto& [kind, callee, name, hostAddress, offset] = relocation;
  const bool isLibrary = callee == Callee::kLibrary;
  const std::uint32_t function = *(isLibrary ? mStubs : mFunctions).Find(name.View());
  // A target before the call wraps round and becomes negative: from 0x180 to 0x100 it is -0x80,
  // and bl turns from 0x48000001 into 0x4BFFFF81.
  const auto distance = static_cast<std::int32_t>(function - offset);
  mCode.Write32At(offset, mCode.Read32At(offset) | (distance & 0x03FFFFFC));
  // The program's own functions leave r2 as it is.
  if (!isLibrary && name.View() != kPointerGlueName &&
      mCode.Read32At(offset + 4) == kRestoreDataPointer) {
    // Calls of the glue keep their lwz, because the glue loads r2 from a descriptor that may
    // belong to a library routine.
    mCode.Write32At(offset + 4, kNop);
  }
  // The word has been written even if the distance is too great, so the code is of no use after
  // false.
  return distance >= -kBranchReach && distance < kBranchReach;
}

std::uint32_t PowerPCLinker::FindInData(const Relocation& relocation) const {
  const std::string_view name = relocation.name.View();
  if (relocation.kind == RelocationKind::kData) return *mVariables.Find(name);
  const std::uint32_t word =
      relocation.kind == RelocationKind::kConstant
          ? mTexts.at(name)
          : *(relocation.callee == Callee::kLibrary ? mRoutines : mDescriptors).Find(name);
  // Behind 12 bytes of variables, word 3 lies at 12 + 4 * 3 = 24.
  return mVariablesSize + 4 * word;
}

bool PowerPCLinker::Complete() {
  // The pointer counts in words, so the variables' size must be a multiple of four.
  std::uint32_t* const words = mImage.data.get() + mVariablesSize / 4;
  for (std::size_t i = 0; i < mWords.size(); i++) words[i] = ValueOf(mWords[i]);
  // Leads to the descriptor in the data, not to the code.
  mImage.main = words + *mDescriptors.Find(kMainFunctionName);
  const std::uint32_t* const gate = mRuntime.Find(kGateName);
  if (gate) mImage.gate = reinterpret_cast<const void*>(std::uintptr_t{*gate});
  return gate;
}

std::uint32_t PowerPCLinker::ValueOf(const FixedWord& word) const {
  switch (word.base) {
    case FixedWord::Base::kCode:
      return AddressOf(mImage.code->Data()) + word.offset;
    case FixedWord::Base::kData:
      return AddressOf(mImage.data.get()) + word.offset;
    case FixedWord::Base::kConstants:
      return AddressOf(mImage.constants.get()) + word.offset;
    default:
      return word.offset;
  }
}

}  // namespace

std::unique_ptr<ProgramLinker> MakePowerPCLinker(const CodeUnit& unit, const StringMap& runtime) {
  return std::make_unique<PowerPCLinker>(unit, runtime);
}
