/*
 * Holds the error code and trace level that guarded members share, and turns exceptions into
 * codes. RecordFailure stores the code from within a catch block; the MemberTrace around that
 * block reads it when it is destroyed, so the exit line is written after the failure is known.
 */
#include "db/binding/script/member.h"

#include <cstdarg>
#include <cstdio>
#include <new>

#include "db/kernel/base/error.h"
#include "platform/debug_output.h"
#include "platform/error.h"

i32 LastErrorCode = 0;
u16 DebugTraceLevel = 0;

void TraceDebug(const char* format, ...) {
  char line[512];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  platform::WriteDebugOutput(line);
}

MemberTrace::MemberTrace(const char* text) {
  if (DebugTraceLevel >= 2) TraceDebug("%s", text);
}

MemberTrace::~MemberTrace() {
  if (!mHasExit) return;
  if (LastErrorCode != 0) {
    if (DebugTraceLevel >= 1) TraceDebug("error  %d\n", LastErrorCode);
  } else if (DebugTraceLevel >= 2) {
    TraceDebug("done\n");
  }
}

void RecordFailure() noexcept {
  try {
    // Rethrows the exception being handled, so that the clauses below can sort it by type. Outside
    // a catch block this would end the program.
    throw;
  } catch (const xFBL_Exception& failure) {
    LastErrorCode = failure.GetCode();
  } catch (const platform::Error& failure) {
    LastErrorCode = static_cast<i32>(failure.code);
  } catch (const std::bad_alloc&) {
    LastErrorCode = platform::kNotEnoughMemory;
  } catch (...) {
    LastErrorCode = kErrorAssertionFailed;
  }
}
