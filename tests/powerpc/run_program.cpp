// Compiles a program of tests/language for PowerPC and runs it in place. Exceptions can't be caught
// there, so a program that raises one fails.
#include <cstdio>
#include <cstdlib>

#include "bridge.h"
#include "language_program.h"
#include "script/base/check.h"
#include "script/code/linker.h"
#include "script/engine/compiler.h"
#include "script/engine/intrinsics.h"
#include "script/runtime/built_ins.h"
#include "script/runtime/program_support.h"

namespace {

// Compares each output as it arrives and ends the process at the first difference. It refers to
// the expected outputs, which must outlive it.
class ExpectedOutput : public RuntimeServices {
 public:
  explicit ExpectedOutput(const std::vector<std::string>& expected) : mExpected(expected) {}

  void Begin() { mCount = 0; }

  void Print(const char* text, std::int32_t length) override {
    const std::string printed(text, length);
    const std::string wanted = mCount < mExpected.size() ? mExpected[mCount] : "nothing";
    mCount++;
    // The count matters as well as the text: an output beyond the expected ones fails even if it
    // is the word "nothing" itself.
    if (mCount <= mExpected.size() && printed == wanted) return;
    std::printf("Output %zu is \"%s\", not %s\n", mCount, printed.c_str(), wanted.c_str());
    std::exit(EXIT_FAILURE);
  }

  void ReportRuntimeError(std::uint8_t code, std::int32_t) override {
    std::printf("Runtime error %d after %zu of %zu outputs\n", code, mCount, mExpected.size());
    std::exit(EXIT_FAILURE);
  }

  // Finds missing outputs, which Print can't notice.
  bool IsComplete() const {
    std::printf("%zu of %zu outputs\n", mCount, mExpected.size());
    return mCount == mExpected.size();
  }

 private:
  const std::vector<std::string>& mExpected;
  std::size_t mCount = 0;
};

// Gives null if there is no unit, after printing the errors. The symbols must be complete before
// linking: those of the runtime, the program support and the gate by which C++ calls generated
// code.
std::unique_ptr<LinkedProgram> Build(const std::string& source) {
  SimpleVector<CompileError> errors;
  const std::unique_ptr<CodeUnit> unit =
      Compile(source.c_str(), Target::kPowerPC, BuildIntrinsics(), errors);
  for (const CompileError& error : errors) {
    // Lines count from 0 in the errors.
    std::printf("Error %d in line %d\n", error.number, error.line + 1);
  }
  if (!unit) return nullptr;
  StringMap symbols;
  BuildRuntimeSymbols(symbols);
  AddProgramSupport(symbols);
  symbols.Add(kGateName, reinterpret_cast<std::uintptr_t>(&PowerPCGate));
  return Link(*unit, symbols);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) return EXIT_FAILURE;
  const LanguageProgram program = ReadProgram(arguments[1]);
  const std::unique_ptr<LinkedProgram> linked = Build(program.Source());
  if (!linked) {
    std::puts("No program was made");
    return EXIT_FAILURE;
  }
  ExpectedOutput output(program.expected);
  // The second run must print the same from the start, so nothing that the first one left in the
  // linked program may change it.
  for (int run = 0; run < 2; run++) {
    output.Begin();
    linked->Run(output);
    if (!output.IsComplete()) return EXIT_FAILURE;
  }
  return CountFailedAssertions() == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
