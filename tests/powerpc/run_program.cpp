// Compiles one program of tests/language for PowerPC and runs it in place. A raised exception ends
// it, since programs can't catch any there: until then it must have printed what is expected.
#include <cstdio>
#include <cstdlib>

#include "bridge.h"
#include "code/linker.h"
#include "engine/compiler.h"
#include "engine/intrinsics.h"
#include "language_program.h"
#include "runtime/built_ins.h"
#include "script_base/check.h"

namespace {

class Output : public RuntimeServices {
 public:
  explicit Output(const LanguageProgram& program) : mExpected(program.expected) {}

  void Print(const char* text, std::int32_t length) override {
    const std::string printed(text, length);
    if (mCount < mExpected.size() && printed == mExpected[mCount]) {
      mCount++;
      return;
    }
    std::printf("Output %zu is \"%s\"", mCount + 1, printed.c_str());
    if (mCount < mExpected.size()) std::printf(" in place of \"%s\"", mExpected[mCount].c_str());
    std::puts("");
    std::exit(EXIT_FAILURE);
  }

  void ReportRuntimeError(std::uint8_t code, std::int32_t) override {
    std::printf("%zu of %zu outputs came before runtime error %d\n", mCount, mExpected.size(),
                code);
    std::exit(EXIT_FAILURE);
  }

  void ExpectEnd() const {
    if (mCount == mExpected.size()) return;
    std::printf("Only %zu of %zu outputs came\n", mCount, mExpected.size());
    std::exit(EXIT_FAILURE);
  }

 private:
  const std::vector<std::string>& mExpected;
  std::size_t mCount = 0;
};

std::unique_ptr<LinkedProgram> Build(const std::string& source) {
  SimpleVector<CompileError> errors;
  const std::unique_ptr<CodeUnit> unit =
      Compile(source.c_str(), Target::kPowerPC, BuildIntrinsics(), errors);
  for (const CompileError& error : errors) {
    std::printf("Error %d in line %d\n", error.number, error.line + 1);
  }
  if (!unit) return nullptr;
  StringMap symbols;
  BuildRuntimeSymbols(symbols);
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
  Output output(program);
  linked->Run(output);
  output.ExpectEnd();
  return CountFailedAssertions() == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
