// What linking has in common for all targets.
#pragma once

#include <string_view>
#include <unordered_map>

#include "script/code/linker.h"

// Lays the program out first, with stubs for what it calls outside, then fills in the addresses.
class ProgramLinker {
 public:
  ProgramLinker(const CodeUnit& unit, const StringMap& runtime, ByteOrder order)
      : mUnit(unit), mRuntime(runtime), mCode(order) {}
  virtual ~ProgramLinker() = default;

  std::unique_ptr<LinkedProgram> Link();

 protected:
  virtual void MergeFunctions();
  // Makes room for what the field leads to. Stubs go to the end of the code, and may have
  // relocations themselves. False if the name is found nowhere.
  virtual bool LayOut(const Relocation& relocation) = 0;
  // All memory has its address now. False if what the field leads to lies too far away.
  virtual bool Patch(const Relocation& relocation) = 0;
  // Fills in how the program is entered, and its fixed words. False if something is missing.
  virtual bool Complete() = 0;

  void AddFunction(const RelocatableCode& function);
  void LayOutConstant(std::string_view text);
  bool LayOutVariable(const ScriptString& name);

  static std::uint32_t AddressOf(const void* memory) {
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(memory));
  }

  const CodeUnit& mUnit;
  const StringMap& mRuntime;
  RelocatableCode mCode;  // of all functions and stubs
  StringMap mFunctions;   // their offsets in it, by link name
  StringMap mVariables;   // offsets in the data
  std::uint32_t mVariablesSize = 0;
  std::uint32_t mFixedWords = 0;                                   // how many follow the variables
  std::unordered_map<std::string_view, std::uint32_t> mConstants;  // offsets, by their exact bytes
  LinkedProgram::Image mImage;

 private:
  bool Allocate();
  void LayOutCallSites();

  std::uint32_t mConstantsSize = 0;
};

std::unique_ptr<ProgramLinker> MakeIA32Linker(const CodeUnit& unit, const StringMap& runtime);
std::unique_ptr<ProgramLinker> MakePowerPCLinker(const CodeUnit& unit, const StringMap& runtime);
