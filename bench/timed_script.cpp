// Runs the script whose file is named. Prints what it prints, the milliseconds that it took, and
// those that compiling took.
#include <cstdio>
#include <ctime>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>

#include "script/engine/script_engine.h"

namespace {

class PrintingEngine : public ScriptEngine {
 public:
  void Print(const char* text, std::int32_t length) override {
    // The length limits what is printed, so the text needs no zero at its end.
    std::printf("%.*s ", static_cast<int>(length), text);
  }
  void CompilerError(std::uint8_t number, std::int32_t line) override {
    std::printf("error %d in line %d ", number, line);
  }
  void RuntimeError(std::uint8_t, std::int32_t) override { std::printf("an exception "); }
};

constexpr int kCompileRounds = 20;

double Milliseconds(std::clock_t time) {
  // With 1000000 ticks in a second, 2500 ticks are 2.5 milliseconds.
  return time * 1000.0 / CLOCKS_PER_SEC;
}

}  // namespace

int main(int argc, char** argv) {
  std::ifstream file(argc > 1 ? argv[1] : "");
  // Without a file that can be read the source is empty.
  const std::string source{std::istreambuf_iterator<char>(file), {}};
  const std::clock_t start = std::clock();
  std::unique_ptr<ScriptEngine> engine;
  for (int i = 0; i < kCompileRounds; ++i) {
    // A new engine for each round, so that none finds what an earlier one compiled. The last one
    // stays for Run. An error in the script is reported once in each round.
    engine = std::make_unique<PrintingEngine>();
    engine->SetSource(source);
    engine->Precompile();
  }
  const std::clock_t compiled = std::clock();
  engine->Run();
  const std::clock_t done = std::clock();
  std::printf("%.2f %.2f\n", Milliseconds(done - compiled),
              Milliseconds(compiled - start) / kCompileRounds);
  return 0;
}
