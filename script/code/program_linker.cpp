/*
 * Turns the functions of a unit into one program in memory. The relocations are gone through
 * twice: LayOut first gives each target a place, which may add stubs and further relocations, and
 * Patch fills in the addresses once Allocate has reserved the memory. The code, the data and the
 * constants must therefore not grow after Allocate. A step that fails ends the link with null.
 */
#include "script/code/program_linker.h"

#include <algorithm>
#include <cstring>

namespace {

// Doubles among the constants are read in place.
constexpr std::uint32_t kConstantAlignment = 8;

}  // namespace

std::unique_ptr<LinkedProgram> ProgramLinker::Link() {
  MergeFunctions();
  // The list may grow meanwhile.
  for (std::int32_t i = 0; i < mCode.GetRelocations().Count(); i++) {
    // A copy, since LayOut may add to the list that the element stands in.
    if (!LayOut(Relocation(mCode.GetRelocations()[i]))) return nullptr;
  }
  if (!Allocate()) return nullptr;

  for (const Relocation& relocation : mCode.GetRelocations()) {
    if (!Patch(relocation)) return nullptr;
  }
  if (!Complete()) return nullptr;
  LayOutCallSites();
  // Copied after Patch and Complete, so that what they change in mCode arrives, and before Seal.
  std::memcpy(mImage.code->Data(), mCode.Bytes().data(), mCode.Size());
  for (const auto& [bytes, offset] : mConstants) {
    std::memcpy(mImage.constants.get() + offset, bytes.data(), bytes.size());
  }
  if (!mImage.code->Seal()) return nullptr;
  return std::make_unique<LinkedProgram>(std::move(mImage));
}

void ProgramLinker::LayOutCallSites() {
  const std::uint32_t code = AddressOf(mImage.code->Data());
  mImage.callSites = mCode.GetCallSites();
  for (auto& [returnPlace, landingPad] : mImage.callSites) {
    returnPlace += code;
    landingPad += code;
  }
  std::ranges::sort(mImage.callSites, {}, &CallSite::returnPlace);
}

void ProgramLinker::MergeFunctions() {
  for (const RelocatableCode& function : mUnit.functions) AddFunction(function);
}

void ProgramLinker::AddFunction(const RelocatableCode& function) {
  mFunctions.Add(function.GetName(), mCode.Size());
  mCode.Append(function);
}

void ProgramLinker::LayOutConstant(std::string_view text) {
  if (mConstants.emplace(text, mConstantsSize).second) {
    const auto size = static_cast<std::uint32_t>(text.size());
    // Rounded up to a multiple of 8: 5 bytes take (5 + 7) & -8 = 8, and 8 stay 8.
    mConstantsSize += (size + kConstantAlignment - 1) & -kConstantAlignment;
  }
}

bool ProgramLinker::LayOutVariable(const ScriptString& name) {
  const std::uint32_t* const size = mUnit.dataSizes.Find(name.View());
  if (size && !mVariables.Find(name.View())) {
    mVariables.Add(name, mVariablesSize);
    mVariablesSize += *size;
  }
  return size;
}

bool ProgramLinker::Allocate() {
  mImage.code = std::make_unique<platform::ExecutableMemory>(mCode.Size());
  // Counted in words and zeroed, with the fixed words behind the variables.
  mImage.data = std::make_unique<std::uint32_t[]>(mVariablesSize / 4 + mFixedWords);
  mImage.variablesSize = mVariablesSize;
  mImage.constants = std::make_unique<std::uint8_t[]>(mConstantsSize);
  return mImage.code->Data();
}
