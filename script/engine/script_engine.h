#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "script/engine/context_members.h"
#include "script/runtime/runtime_services.h"

struct CompileError;
struct CompiledProgram;
class SlicedRun;

// Holds the source, the context object and the compiled program of one script, and runs it. A new
// source or context discards the program, but one that is running goes on to its end, or to the end
// of its time slice.
class ScriptEngine : public RuntimeServices {
 public:
  ScriptEngine();
  ScriptEngine(const ScriptEngine&) = delete;
  ScriptEngine& operator=(const ScriptEngine&) = delete;
  // Ends a run that waits for its next time slice. Not while the engine's program runs.
  ~ScriptEngine() override;

  void SetSource(std::string_view text);
  // May be null. The object's public members are there for the next compilation.
  void SetContext(HostObject* context);

  // Unless there is a program already. Each error comes as a CompilerError.
  void Precompile();
  // From the beginning to the end, on the calling thread.
  void Run();
  // Whether the caller is an event handler of this engine's program.
  bool IsRunning() const;
  // Runs the program for a while on a thread of its own: from the beginning, or from where it was
  // when the last slice ended. True if it has ended. Not from an event handler of the program.
  bool PartialRun(std::uint32_t milliseconds, bool fromBeginning);

  // What happened; line counts the line ends before the place of the error.
  virtual void CompilerError(std::uint8_t number, std::int32_t line) = 0;
  virtual void RuntimeError(std::uint8_t code, std::int32_t line) = 0;

  void ReportRuntimeError(std::uint8_t code, std::int32_t line) final { RuntimeError(code, line); }

 private:
  void DiscardProgram();
  // Gives the errors, or makes the program.
  SimpleVector<CompileError> CompileSource();

  std::string mSource;
  HostObject* mContext = nullptr;
  ContextMembers mContextMembers;
  std::shared_ptr<CompiledProgram> mProgram;
  std::unique_ptr<SlicedRun> mSlicedRun;
  int mRunCount = 0;  // of Run; events can nest them
};
