#include "code/linker.h"

#include <cstring>
#include <map>
#include <optional>
#include <unordered_map>

#include "code/ia32_glue.h"

namespace {

// Doubles among the constants are read in place.
constexpr std::uint32_t kConstantAlignment = 8;

std::uint32_t AddressOf(const void* memory) {
  return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(memory));
}

// Lays the program out first, with stubs for what it calls outside, then fills in the addresses.
class Linker {
 public:
  Linker(const CodeUnit& unit, const StringMap& runtime)
      : mUnit(unit), mRuntime(runtime), mCode(ByteOrder::kLittleEndian) {}

  std::unique_ptr<LinkedProgram> Link();

 private:
  void MergeFunctions();
  bool LayOut(const Relocation& relocation);
  void AddStub(std::uint32_t routine, const char* entry);
  bool Allocate();
  std::uint32_t Resolve(const Relocation& relocation) const;

  const CodeUnit& mUnit;
  const StringMap& mRuntime;
  RelocatableCode mCode;                                        // of all functions and stubs
  StringMap mFunctions;                                         // their offsets in it, by link name
  StringMap mStubs;                                             // for routines of the library
  std::unordered_map<std::uint32_t, std::uint32_t> mHostStubs;  // by the function's address
  StringMap mVariables;                                         // offsets in the data
  std::uint32_t mDataSize = 0;
  std::unordered_map<std::string_view, std::uint32_t> mConstants;  // offsets, by their exact bytes
  std::uint32_t mConstantSize = 0;
  LinkedProgram::Image mImage;
};

std::unique_ptr<LinkedProgram> Linker::Link() {
  if (!Check(mUnit.target == Target::kIA32, "minilinker")) return nullptr;
  MergeFunctions();
  const SimpleVector<Relocation> relocations = mCode.GetRelocations();
  for (const Relocation& relocation : relocations) {
    if (!LayOut(relocation)) return nullptr;
  }
  if (!Allocate()) return nullptr;

  for (const Relocation& relocation : relocations) {
    const std::uint32_t before = mCode.Read32At(relocation.offset);
    mCode.Write32At(relocation.offset, before + Resolve(relocation));
  }
  std::memcpy(mImage.code->Data(), mCode.Bytes().data(), mCode.Size());
  for (const auto& [bytes, offset] : mConstants) {
    std::memcpy(mImage.constants.get() + offset, bytes.data(), bytes.size());
  }
  if (!mImage.code->Seal()) return nullptr;
  return std::make_unique<LinkedProgram>(std::move(mImage));
}

void Linker::MergeFunctions() {
  for (const RelocatableCode& function : mUnit.functions) {
    mFunctions.Add(function.GetName(), mCode.Size());
    mCode.Append(function);
  }
}

// False if the name is found nowhere.
bool Linker::LayOut(const Relocation& relocation) {
  const auto& [kind, callee, name, hostAddress, offset] = relocation;
  if (kind == RelocationKind::kConstant) {
    if (mConstants.emplace(name.View(), mConstantSize).second) {
      mConstantSize += (name.Length() + kConstantAlignment - 1) & -kConstantAlignment;
    }
    return true;
  }
  if (kind == RelocationKind::kHostCall) {
    if (mHostStubs.emplace(hostAddress, mCode.Size()).second) AddStub(hostAddress, kEnterHostName);
    return true;
  }
  if (callee == Callee::kLibrary) {
    const std::uint32_t* const address = mRuntime.Find(name.View());
    if (address && kind != RelocationKind::kData && !mStubs.Find(name.View())) {
      mStubs.Add(name, mCode.Size());
      AddStub(*address, kEnterLibraryName);
    }
    return address;
  }
  if (kind != RelocationKind::kData) return mFunctions.Find(name.View());

  const std::uint32_t* const size = mUnit.dataSizes.Find(name.View());
  if (size && !mVariables.Find(name.View())) {
    mVariables.Add(name, mDataSize);
    mDataSize += *size;
  }
  return size;
}

// push routine; jmp entry
void Linker::AddStub(std::uint32_t routine, const char* entry) {
  mCode.Emit8(0x68);
  mCode.Emit32(routine);
  mCode.Emit8(0xE9);
  mCode.Emit32(*mFunctions.Find(entry) - (mCode.Size() + 4));
}

bool Linker::Allocate() {
  mImage.code = std::make_unique<platform::ExecutableMemory>(mCode.Size());
  mImage.data = std::make_unique<std::uint32_t[]>(mDataSize / 4);
  mImage.dataSize = mDataSize;
  mImage.constants = std::make_unique<std::uint8_t[]>(mConstantSize);
  mImage.gate = *mFunctions.Find(kGateName);
  return mImage.code->Data();
}

// What to add to the field.
std::uint32_t Linker::Resolve(const Relocation& relocation) const {
  const auto& [kind, callee, name, hostAddress, offset] = relocation;
  const bool isLibrary = callee == Callee::kLibrary;
  switch (kind) {
    case RelocationKind::kConstant:
      return AddressOf(mImage.constants.get()) + mConstants.at(name.View());
    case RelocationKind::kData:
      return isLibrary ? *mRuntime.Find(name.View())
                       : AddressOf(mImage.data.get()) + *mVariables.Find(name.View());
    case RelocationKind::kHostCall:
      return mHostStubs.at(hostAddress) - (offset + 4);
    default: {
      const std::uint32_t function = *(isLibrary ? mStubs : mFunctions).Find(name.View());
      return kind == RelocationKind::kCall ? function - (offset + 4)
                                           : AddressOf(mImage.code->Data()) + function;
    }
  }
}

}  // namespace

std::unique_ptr<LinkedProgram> Link(const CodeUnit& unit, const StringMap& runtime) {
  return Linker(unit, runtime).Link();
}
