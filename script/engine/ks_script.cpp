// The class through which hosts compile and run scripts.
#include "script/engine/ks_script.h"

#include <cstddef>
#include <cstring>
#include <iterator>
#include <new>
#include <utility>

#include "glue/host_services.h"
#include "script/engine/host_texts.h"
#include "script/engine/script_engine.h"

namespace {

// Hosts see these numbers, 0 to 3 in this order, through the State property, so the order is part
// of the interface.
enum State : std::int32_t { kIdle, kRunning, kFinished, kFailed };

class HostScriptEngine;

// The host reads some of these in place.
struct KsScriptData {
  std::int32_t State;
  HostString* Source;
  std::int32_t CurrentLineNumber;  // always 0
  HostScriptEngine* engine;
  HostString* EncodingFont;
  HostObject* Context;
};
// Six fields of 4 bytes each, which holds only where pointers have 32 bits.
static_assert(sizeof(KsScriptData) == 24);

extern PluginClassRecord ksScriptClass;

KsScriptData& DataOf(HostObject* instance) {
  return *InstanceData<KsScriptData>(instance, ksScriptClass);
}

// HostScriptEngine picks the entries by their index, so their order is fixed. The handler types it
// names have to agree with the parameters given here.
PluginEventRecord events[] = {
    {"Input(prompt As String) As String"},
    {"Print(msg As String)"},
    {"CompilerError(line As Integer, errorNumber As Integer, errorMsg As String)"},
    {"RuntimeError(line As Integer, error As RuntimeException)"},
};

// Raises the events of one KsScript.
class HostScriptEngine : public ScriptEngine {
 public:
  explicit HostScriptEngine(HostObject* owner) : mOwner(owner) {}

  // Gives a new[] buffer without a closing zero, which passes to the caller. Without a handler, or
  // with an empty answer, it is null and the length is 0.
  char* Input(const char* prompt, std::int32_t length, std::int32_t* answerLength) override {
    *answerLength = 0;
    const auto handler = FindHandler<HostString*(HostObject*, HostString*)>(events[0]);
    if (!handler) return nullptr;
    const HostText question = MakeHostText({prompt, static_cast<std::size_t>(length)});
    // Takes over the handler's result and unlocks it on return, which is why the text is copied
    // out below.
    const HostText answer(handler(mOwner, question.get()), KeskUnlockString);
    *answerLength = HostStringLength(answer.get());
    char* const text = *answerLength > 0 ? new char[*answerLength] : nullptr;
    if (text) std::memcpy(text, HostStringText(answer.get()), *answerLength);
    return text;
  }

  void Print(const char* text, std::int32_t length) override {
    const auto handler = FindHandler<void(HostObject*, HostString*)>(events[1]);
    if (!handler) return;
    handler(mOwner, MakeHostText({text, static_cast<std::size_t>(length)}).get());
  }

  void CompilerError(std::uint8_t number, std::int32_t line) override {
    static constexpr char kMessage[] = "Error found while compiling";
    if (const auto handler =
            FindHandler<void(HostObject*, std::int32_t, std::int32_t, HostString*)>(events[2])) {
      HostString* const message = KeskBuildString(kMessage, std::size(kMessage) - 1);
      handler(mOwner, line, number, message);
      KeskUnlockString(message);
    }
    // Set without a handler, too, and only after one has returned, so that a handler can't replace
    // the failure by another state.
    DataOf(mOwner).State = kFailed;
  }

  void RuntimeError(std::uint8_t code, std::int32_t line) override {
    if (const auto handler = FindHandler<void(HostObject*, std::int32_t, HostObject*)>(events[3])) {
      HostObject* const exception = PluginNewInstance(
          code == kRuntimeErrorNoStack ? "stackOverflowException" : "RuntimeException");
      handler(mOwner, line, exception);
      KeskUnlockObject(exception);
    }
    DataOf(mOwner).State = kFailed;
  }

 private:
  // Handler has to match the event's declaration, as the cast can't check it.
  template <class Handler>
  Handler* FindHandler(const PluginEventRecord& event) const {
    return reinterpret_cast<Handler*>(GetEventInstance(mOwner, &event));
  }

  // Not locked: the owner deletes this engine in Destroy, and a lock held here would keep it from
  // ever getting there.
  HostObject* mOwner;
};

// Keeps an instance while it works: an event handler may drop the last other reference to it.
class InstanceLock {
 public:
  explicit InstanceLock(HostObject* instance) : mInstance(instance) { KeskLockObject(instance); }
  InstanceLock(const InstanceLock&) = delete;
  InstanceLock& operator=(const InstanceLock&) = delete;
  ~InstanceLock() { KeskUnlockObject(mInstance); }

 private:
  HostObject* mInstance;
};

void Construct(HostObject* instance) {
  DataOf(instance).engine = new HostScriptEngine(instance);
}

void Destroy(HostObject* instance) {
  KsScriptData& data = DataOf(instance);
  // First, while the source and the context are still held, because a program that waits for its
  // next slice is ended here.
  delete data.engine;
  KeskUnlockString(data.Source);
  KeskUnlockString(data.EncodingFont);
  KeskUnlockObject(data.Context);
}

// Touches neither the compiled program nor a waiting run. The next PartialRun sees kIdle and has
// the engine begin anew.
void Reset(HostObject* instance) {
  DataOf(instance).State = kIdle;
}

void Finish(KsScriptData& data) {
  if (data.State == kRunning) data.State = kFinished;  // errors have set it already
}

void Run(HostObject* instance) {
  const InstanceLock lock(instance);
  KsScriptData& data = DataOf(instance);
  data.State = kRunning;
  // This may call event handlers. Without the lock, data could be gone when Finish writes to it.
  data.engine->Run();
  Finish(data);
}

// The argument counts microseconds, but slices last whole milliseconds.
void PartialRun(HostObject* instance, std::uint32_t microseconds) {
  const InstanceLock lock(instance);
  KsScriptData& data = DataOf(instance);
  // A handler of the program itself gets here: waiting for a slice of that program would never
  // end.
  if (data.engine->IsRunning()) return;
  // After kRunning the waiting run goes on. After kFailed it does so, too, if there is one;
  // otherwise the engine begins anew by itself.
  const bool fromBeginning = data.State == kIdle || data.State == kFinished;
  data.State = kRunning;
  // The division drops the rest: 2500 gives a slice of 2 ms, 999 gives 0. Unless an error or Reset
  // changes it, State stays kRunning between the slices.
  if (data.engine->PartialRun(microseconds / 1000, fromBeginning)) Finish(data);
}

void Precompile(HostObject* instance) {
  const InstanceLock lock(instance);
  DataOf(instance).engine->Precompile();
}

// True, after an exception, if the script can't be changed now.
bool RefuseWhileRunning(const KsScriptData& data) {
  // That includes the pauses between time slices, until the program ends or Reset is called.
  if (data.State != kRunning) return false;
  RaiseHostException("KsScriptAlreadyRunningException");
  return true;
}

void SetSource(HostObject* instance, std::uint32_t, HostString* source) {
  KsScriptData& data = DataOf(instance);
  if (RefuseWhileRunning(data)) return;
  Reset(instance);
  try {
    // The engine gets its memory before it gives anything up, so on failure both it and the
    // property keep the old source. State is kIdle by then.
    data.engine->SetSource(
        {HostStringText(source), static_cast<std::size_t>(HostStringLength(source))});
  } catch (const std::bad_alloc&) {
    return RaiseHostException("OutOfMemoryException");
  }
  // Locked before the old one is unlocked, since both can be the same string.
  KeskLockString(source);
  KeskUnlockString(std::exchange(data.Source, source));
}

void SetContext(HostObject* instance, std::uint32_t, HostObject* context) {
  KsScriptData& data = DataOf(instance);
  if (RefuseWhileRunning(data)) return;
  KeskLockObject(context);
  // The old object is unlocked only after the engine has dropped its pointer to it. Unlike
  // SetSource, this leaves State alone.
  HostObject* const old = std::exchange(data.Context, context);
  data.engine->SetContext(context);
  KeskUnlockObject(old);
}

constexpr std::uint32_t kRuntimeOnly = 2;

// With kDirectField the host works on the field at fieldOffset itself, and no code here learns of
// it. Source and Context therefore have setters that pass the change on to the engine.
PluginPropertyRecord properties[] = {
    {.name = "State",
     .typeName = "Integer",
     .flags = kRuntimeOnly,
     .getter = kDirectField,
     .setter = kDirectField,
     .fieldOffset = offsetof(KsScriptData, State)},
    {.name = "CurrentLineNumber",
     .typeName = "Integer",
     .flags = kRuntimeOnly,
     .getter = kDirectField,
     .fieldOffset = offsetof(KsScriptData, CurrentLineNumber)},
    {.name = "Source",
     .typeName = "String",
     .getter = kDirectField,
     .setter = Entry(SetSource),
     .fieldOffset = offsetof(KsScriptData, Source)},
    {.name = "EncodingFont",
     .typeName = "String",
     .getter = kDirectField,
     .setter = kDirectField,
     .fieldOffset = offsetof(KsScriptData, EncodingFont)},
    {.name = "Context",
     .typeName = "Object",
     .flags = kRuntimeOnly,
     .getter = kDirectField,
     .setter = Entry(SetContext),
     .fieldOffset = offsetof(KsScriptData, Context)},
};

PluginMethodRecord methods[] = {
    {Entry(Run), nullptr, "Run()"},
    {Entry(PartialRun), nullptr, "PartialRun(millisec As Integer)"},
    {Entry(Reset), nullptr, "Reset()"},
    {Entry(Precompile), nullptr, "Precompile()"},
};

PluginClassRecord ksScriptClass = {.name = "KsScript",
                                   .dataSize = sizeof(KsScriptData),
                                   .constructor = Construct,
                                   .destructor = Destroy,
                                   .properties = properties,
                                   .propertyCount = std::size(properties),
                                   .methods = methods,
                                   .methodCount = std::size(methods),
                                   .events = events,
                                   .eventCount = std::size(events)};

PluginClassRecord exceptionClass = {.name = "KsScriptException", .superName = "RuntimeException"};

PluginClassRecord alreadyRunningExceptionClass = {.name = "KsScriptAlreadyRunningException",
                                                  .superName = "KsScriptException"};

}  // namespace

void RegisterKsScript() {
  constexpr double kOldestHost = 4.5;
  if (KeskGetKSVersion() < kOldestHost) return;
  PluginRegisterClass(&ksScriptClass);
  PluginRegisterClass(&exceptionClass);
  PluginRegisterClass(&alreadyRunningExceptionClass);
}
