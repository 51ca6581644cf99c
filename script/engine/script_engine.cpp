/*
 * Compiles a script on demand and runs it, either in one go on the caller's thread or in time
 * slices on another. Run and PartialRun both rely on Precompile, which does nothing while a
 * program is there; SetSource and SetContext discard it, so that the next run compiles again.
 * Whoever runs the program holds a share of it, which lets event handlers change the source or the
 * context in the middle of a run. Errors reach the derived class through CompilerError and
 * RuntimeError.
 */
#include "script/engine/script_engine.h"

#include <exception>
#include <new>

#include "glue/host_services.h"
#include "platform/free_stack.h"
#include "script/code/linker.h"
#include "script/engine/compiler.h"
#include "script/engine/host_texts.h"
#include "script/engine/intrinsics.h"
#include "script/engine/sliced_run.h"
#include "script/runtime/built_ins.h"
#include "script/runtime/program_support.h"

// Its code has the address of the context object, which it therefore keeps.
struct CompiledProgram {
  CompiledProgram(std::unique_ptr<LinkedProgram> linked, HostObject* context)
      : linked(std::move(linked)), context(context) {
    KeskLockObject(context);
  }
  CompiledProgram(const CompiledProgram&) = delete;
  CompiledProgram& operator=(const CompiledProgram&) = delete;
  ~CompiledProgram() { KeskUnlockObject(context); }

  std::unique_ptr<LinkedProgram> linked;
  HostObject* context;
};

namespace {

constexpr std::size_t kStackForRun = 64 << 10;

const StringMap& LibrarySymbols() {
  static const StringMap& symbols = [&]() -> const StringMap& {
    // Never deleted, so that it is still there while static objects are destroyed at exit.
    auto* const map = new StringMap;
    BuildRuntimeSymbols(*map);
    AddProgramSupport(*map);
    AddHostTextRoutines(*map);
    return *map;
  }();
  return symbols;
}

// As the lexer counts them: CR, LF, or both together.
std::int32_t CountLineEnds(std::string_view text) {
  std::int32_t count = 0;
  for (std::size_t i = 0; i < text.size(); i++) {
    if (text[i] == '\n' || (text[i] == '\r' && text.substr(i + 1, 1) != "\n")) count++;
  }
  return count;
}

}  // namespace

ScriptEngine::ScriptEngine() = default;
ScriptEngine::~ScriptEngine() = default;

void ScriptEngine::SetSource(std::string_view text) {
  mSource.reserve(text.size() + 1);  // if it fails, everything stays as it is
  DiscardProgram();
  mSource = text;
  mSource += '\n';
}

void ScriptEngine::SetContext(HostObject* context) {
  DiscardProgram();
  // Not locked until a program is compiled for it, so the caller has to keep it.
  mContext = context;
  mContextMembers = {};
  if (context) mContextMembers.Import(context);
}

void ScriptEngine::DiscardProgram() {
  // Gives up the engine's share alone; a run in progress has its own.
  mProgram.reset();
  if (!mSlicedRun) return;
  if (mSlicedRun->IsRunning()) {
    mSlicedRun->Discard();  // PartialRun waits for it
  } else {
    mSlicedRun.reset();
  }
}

void ScriptEngine::Precompile() {
  if (mProgram || mSource.empty()) return;
  // The rest would be ignored without a word.
  if (const std::size_t nul = mSource.find('\0'); nul != mSource.npos) {
    CompilerError(kErrorSyntax, CountLineEnds(std::string_view(mSource).substr(0, nul)));
    return;
  }
  SimpleVector<CompileError> errors;
  try {
    errors = CompileSource();
  } catch (const std::bad_alloc&) {
    errors = {{kErrorTooDeep, 0}};
  }
  // Raised after compiling, from a local list, since a handler may set a new source. Errors leave
  // no program behind, so the next call compiles and reports again.
  for (const CompileError& error : errors) CompilerError(error.number, error.line);
}

SimpleVector<CompileError> ScriptEngine::CompileSource() {
  const SmartRef<ModuleInfo> module = BuildIntrinsics();
  mContextMembers.Declare(mContext, *module);
  SimpleVector<CompileError> errors;
  const std::unique_ptr<CodeUnit> unit = Compile(mSource.c_str(), Target::kIA32, module, errors);
  if (!unit) return errors;
  std::unique_ptr<LinkedProgram> linked = Link(*unit, LibrarySymbols());
  if (!linked) return {{kErrorUnknownName, 0}};
  mProgram = std::make_shared<CompiledProgram>(std::move(linked), mContext);
  return {};
}

void ScriptEngine::Run() {
  // An event handler that runs the program again may do so without end.
  const std::size_t freeStack = platform::GetFreeStack();
  // With 65,536 bytes or more the program runs. With less, RuntimeError is raised, but at 32,768
  // or below nothing happens at all, which ends a recursion through the handler of that very
  // event.
  if (freeStack < kStackForRun) {
    // Its event may run the program, too.
    if (freeStack > kStackForRun / 2) RuntimeError(kRuntimeErrorNoStack, 0);
    return;
  }
  // This run starts from the beginning, so a waiting one is ended. One that is running has called
  // us and must not be waited for.
  if (mSlicedRun && !mSlicedRun->IsRunning()) mSlicedRun.reset();
  Precompile();
  const std::shared_ptr<CompiledProgram> program = mProgram;  // an event may discard it
  if (!program) return;
  mRunCount++;
  program->linked->Run(*this);
  mRunCount--;
}

bool ScriptEngine::IsRunning() const {
  return mRunCount > 0 || (mSlicedRun && mSlicedRun->IsRunning());
}

bool ScriptEngine::PartialRun(std::uint32_t milliseconds, bool fromBeginning) {
  if (fromBeginning) mSlicedRun.reset();
  if (!mSlicedRun) {
    Precompile();
    if (!mProgram) return true;
    try {
      // The copy of mProgram keeps the code there if DiscardProgram is called meanwhile.
      mSlicedRun = std::make_unique<SlicedRun>(
          [this, program = mProgram](TimeSlices& slices) { program->linked->Run(*this, &slices); });
    } catch (const std::exception&) {
      RuntimeError(kRuntimeErrorNoThread, 0);
      return true;
    }
  }
  if (!mSlicedRun->RunFor(std::chrono::milliseconds(milliseconds))) return false;
  mSlicedRun.reset();
  return true;
}
