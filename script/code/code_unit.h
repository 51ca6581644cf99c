// What a code generator hands to the linker: the machine code of each function, with notes of the
// addresses that are only known once the whole program lies in memory.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "script/base/call_site.h"
#include "script/base/name_map.h"
#include "script/base/simple_vector.h"
#include "script/ir/intermediate_code.h"

enum class ByteOrder : std::uint8_t { kLittleEndian, kBigEndian };

// Bytes that grow at the end and can be patched anywhere. Values of several bytes have the order of
// the target machine, whatever machine compiles.
class CodeStorage {
 public:
  explicit CodeStorage(ByteOrder order) : mOrder(order) {}

  void Emit8(std::uint8_t value) { mBytes.push_back(value); }
  void Emit16(std::uint16_t value) { EmitValue(value, 2); }
  void Emit32(std::uint32_t value) { EmitValue(value, 4); }

  std::uint32_t Size() const { return static_cast<std::uint32_t>(mBytes.size()); }
  const std::vector<std::uint8_t>& Bytes() const { return mBytes; }

  // What lies outside the code reads as 0 and isn't written.
  std::uint32_t Read32At(std::uint32_t offset) const;
  void Write8At(std::uint32_t offset, std::uint8_t value) { WriteValueAt(offset, value, 1); }
  void Write16At(std::uint32_t offset, std::uint16_t value) { WriteValueAt(offset, value, 2); }
  void Write32At(std::uint32_t offset, std::uint32_t value) { WriteValueAt(offset, value, 4); }

  void AppendBytes(std::string_view bytes) {
    mBytes.insert(mBytes.end(), bytes.begin(), bytes.end());
  }

 private:
  void EmitValue(std::uint32_t value, std::uint32_t width);
  void WriteValueAt(std::uint32_t offset, std::uint32_t value, std::uint32_t width);

  std::vector<std::uint8_t> mBytes;
  ByteOrder mOrder;
};

enum class RelocationKind : std::uint8_t {
  kNone,
  kCall,      // the distance to a function, from the end of the field
  kData,      // the address of a global variable, or of one of the library
  kAddress,   // the address of a function
  kConstant,  // the address of a copy of the text that stands for the name
  kHostCall,  // the distance to a stub that calls the host's function at this address
};

// A field of 32 bits that the linker fills.
struct Relocation {
  RelocationKind kind = RelocationKind::kNone;
  Callee callee = Callee::kProgram;  // whose name it is
  ScriptString name;
  std::uint32_t hostAddress = 0;
  std::uint32_t offset = 0;  // of the field in the code
};

class RelocatableCode : public CodeStorage {
 public:
  explicit RelocatableCode(ByteOrder order, ScriptString name = {})
      : CodeStorage(order), mName(std::move(name)) {}

  const ScriptString& GetName() const { return mName; }
  const SimpleVector<Relocation>& GetRelocations() const { return mRelocations; }

  // The field is the next one that will be emitted.
  void AddRelocation(Relocation relocation);
  const std::vector<CallSite>& GetCallSites() const { return mCallSites; }
  void AddCallSite(const CallSite& site) { mCallSites.push_back(site); }
  // The other code's relocations and call sites, too.
  void Append(const RelocatableCode& other);

 private:
  SimpleVector<Relocation> mRelocations;
  std::vector<CallSite> mCallSites;
  ScriptString mName;
};

enum class Target : std::uint8_t { kPowerPC = 1, kIA32 = 2 };

struct CodeUnit {
  Target target;
  // In the order of the program: "% main" comes first.
  SimpleVector<RelocatableCode> functions;
  // The bytes that each global variable takes, by link name.
  StringMap dataSizes;

  explicit CodeUnit(Target target) : target(target) {}
};

inline constexpr const char* kMainFunctionName = "% main";
// The way from C++ into the program; see script/runtime/program_gate.h.
inline constexpr const char* kGateName = "%__Gate";
