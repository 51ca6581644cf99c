// KsScript as a host uses it.

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <vector>

#include "host/host_fixture.h"

namespace {

using host::Object;
using host::Value;

class KsScriptTest : public HostTest {
 protected:
  KsScriptTest() { host.Load("KSScript350"); }

  // A script that notes its events.
  Object NewScript(const std::string& source = "") {
    // The handlers write to the log of the fixture, so the events of several scripts appear in it
    // in the order in which they come.
    const Object script = host.New("KsScript");
    script.On("Print", [this](const auto& arguments) {
      log += arguments[0].AsString() + ";";
      return Value();
    });
    // The event gives the line first and the number second; the log has them the other way round.
    script.On("CompilerError", [this](const auto& arguments) {
      log += "error " + std::to_string(arguments[1].AsInteger()) + " at " +
             std::to_string(arguments[0].AsInteger()) + ": " + arguments[2].AsString() + ";";
      return Value();
    });
    script.On("RuntimeError", [this](const auto& arguments) {
      log += arguments[1].AsObject().ClassName() + ";";
      return Value();
    });
    script.Set("Source", source);
    return script;
  }

  // As the tests show, 0 is a script that is new, reset or has a new source, 1 one that is between
  // two slices, 2 one that has ended, and 3 one that failed in compiling or running.
  static int StateOf(const Object& script) { return script.Get("State").AsInteger(); }
  // Empties the log, so each check sees just the events since the one before.
  std::string TakeLog() { return std::exchange(log, {}); }

  std::string log;
};

TEST_F(KsScriptTest, RunsAfreshEachTime) {
  // If n kept its value between runs, the second one would print 2.
  const Object script = NewScript("Dim n As Integer\nn = n + 1\nPrint \"Hello \" + Str(n)");
  EXPECT_EQ(StateOf(script), 0);
  script.Call("Run");
  EXPECT_EQ(TakeLog(), "Hello 1;");
  EXPECT_EQ(StateOf(script), 2);
  script.Call("Run");
  EXPECT_EQ(TakeLog(), "Hello 1;");
  // After the end the line is 0, not the last one that ran.
  EXPECT_EQ(script.Get("CurrentLineNumber").AsInteger(), 0);
  script.Call("Reset");
  EXPECT_EQ(StateOf(script), 0);
}

TEST_F(KsScriptTest, ErrorsComeAsEvents) {
  const Object script = NewScript("Print missing\n");
  // Compiling alone is enough to report the error and to change the state.
  script.Call("Precompile");
  EXPECT_EQ(TakeLog(), "error 11 at 1: Error found while compiling;");
  EXPECT_EQ(StateOf(script), 3);

  // The length of 22 takes in the null, at which the text would otherwise end. The valid first
  // line prints nothing, as the whole source is compiled before any of it runs.
  script.Set("Source", std::string("Print \"a\"\r\nPrint \"b\0\"\n", 22));
  EXPECT_EQ(StateOf(script), 0);
  script.Call("Run");
  EXPECT_EQ(TakeLog(), "error 5 at 1: Error found while compiling;");

  // The last index is 2, so the assignment fails at run time: what came before it is printed, what
  // follows is not.
  script.Set("Source", "Dim a(2) As Integer\nPrint \"a\"\na(3) = 1\nPrint \"b\"");
  script.Call("Run");
  EXPECT_EQ(TakeLog(), "a;RuntimeException;");
  EXPECT_EQ(StateOf(script), 3);
}

TEST_F(KsScriptTest, AsksAndAnswers) {
  const Object script = NewScript("Print Input(\"Name?\") + \"!\"");
  // The answer goes straight into the expression that asked: "Name?" becomes "Name? Eve", and the
  // script adds the "!".
  script.On("Input", [](const auto& arguments) { return Value(arguments[0].AsString() + " Eve"); });
  script.Call("Run");
  EXPECT_EQ(TakeLog(), "Name? Eve!;");
}

// The data that each instance carries. The name is a counted reference that belongs to the
// instance and is given up in the destructor of the class.
struct Counter {
  std::int32_t count;
  HostString* name;
};

// Global, since CounterOf needs the same record with which the class was registered to find the
// data of an instance.
PluginClassRecord counterClass;

Counter& CounterOf(HostObject* instance) {
  return *InstanceData<Counter>(instance, counterClass);
}

// The product is cut off, not rounded: 3 times 1.5 adds 4.
void Add(HostObject* instance, std::int32_t amount, double factor) {
  CounterOf(instance).count += static_cast<std::int32_t>(amount * factor);
}

HostString* Join(HostObject*, HostString* a, HostString* b) {
  // Release passes the reference on to the caller; the temporary would otherwise take the string
  // with it.
  return host::String(std::string(HostStringText(a)) + HostStringText(b)).Release();
}

TEST_F(KsScriptTest, CallsTheMembersOfItsContext) {
  // Static because counterClass points to these tables and outlives the test. The last entry is
  // the same function as the first, but declared private, to see whether a script can reach it.
  static PluginMethodRecord methods[] = {
      {Entry(Add), nullptr, "Add(amount As Integer, factor As Double)"},
      {Entry(Join), nullptr, "Join(a As String, b As String) As String"},
      {Entry(Add), nullptr, "Private Sub Hidden(amount As Integer, factor As Double)"}};
  // The host reads and writes these fields directly at their offsets, so no getter or setter runs.
  static PluginPropertyRecord properties[] = {{.name = "Count",
                                               .typeName = "Integer",
                                               .getter = kDirectField,
                                               .setter = kDirectField,
                                               .fieldOffset = offsetof(Counter, count)},
                                              {.name = "Label",
                                               .typeName = "String",
                                               .getter = kDirectField,
                                               .setter = kDirectField,
                                               .fieldOffset = offsetof(Counter, name)}};
  // In the destructor a temporary String takes over the reference to the name and drops it at
  // once.
  counterClass = {
      .name = "Counter",
      .dataSize = sizeof(Counter),
      .destructor = [](HostObject* instance) { host::String::Adopt(CounterOf(instance).name); },
      .properties = properties,
      .propertyCount = std::size(properties),
      .methods = methods,
      .methodCount = std::size(methods)};
  host.RegisterClass(counterClass);

  // The members of the context are used without an object before them. Count goes from 0 to 4 and
  // then to 14.
  const Object script = NewScript(
      "Add 3, 1.5\nCount = Count + 10\nLabel = Join(\"a\", \"b\") + \"c\"\n"
      "Print Label + Str(Count)");
  {
    // The block ends the test's own reference to the context before the next run.
    const Object context = host.New("Counter");
    script.Set("Context", context);
    script.Call("Run");
    EXPECT_EQ(TakeLog(), "abc14;");
    EXPECT_EQ(context.Get("Count").AsInteger(), 14);
  }
  script.Call("Run");  // the script keeps the object
  // Count lives in the context and not in the script, so a new run goes on from it: 14 + 4 + 10 is
  // 28.
  EXPECT_EQ(TakeLog(), "abc28;");

  // A private method gives the same error as an unknown name.
  script.Set("Source", "Hidden 1, 1");
  script.Call("Run");
  EXPECT_EQ(TakeLog(), "error 11 at 1: Error found while compiling;");
  script.Set("Source", "Print Str(Count)");
  // Without a context, Count is unknown too, though the same name worked before.
  script.Set("Context", nullptr);
  script.Call("Run");
  EXPECT_EQ(TakeLog(), "error 11 at 0: Error found while compiling;");
}

TEST_F(KsScriptTest, RunsInTimeSlices) {
  // The loop has no end, so the test gets on only if PartialRun comes back by itself.
  const Object script = NewScript("Dim i As Integer\nPrint \"a\"\nDo\ni = i + 1\nLoop");
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 10; i++) {
    script.Call("PartialRun", 1000);
    EXPECT_EQ(StateOf(script), 1);
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
  // One "a" after ten slices: each goes on where the last one stopped.
  EXPECT_EQ(TakeLog(), "a;");
  // Between slices the script counts as running, so neither its source nor its context can be
  // changed.
  EXPECT_EQ(Raised([&] { script.Set("Source", ""); }), "KsScriptAlreadyRunningException: ");
  EXPECT_EQ(Raised([&] { script.Set("Context", nullptr); }), "KsScriptAlreadyRunningException: ");

  // Another script runs between two slices.
  const Object other = NewScript("Print \"b\"");
  other.Call("Run");
  script.Call("PartialRun", 1000);
  EXPECT_EQ(TakeLog(), "b;");

  // Reset ends the run, which makes the change of the source possible. The long slice is then
  // enough to reach the end.
  script.Call("Reset");
  script.Set("Source", "Print \"c\"");
  script.Call("PartialRun", 1000000);
  EXPECT_EQ(TakeLog(), "c;");
  EXPECT_EQ(StateOf(script), 2);
}

// Each action runs inside the Print event for "2", while the call to the script is still under
// way.
TEST_F(KsScriptTest, HandlersMayDoAnythingToTheScriptThatCallsThem) {
  const std::string source = "Dim i As Integer\nFor i = 1 To 3\nPrint Str(i)\nNext\nPrint \"end\"";
  // The actions get the variable itself, so the first one can empty it.
  const std::pair<const char*, std::function<void(Object&)>> handlers[] = {
      {"drops it", [](Object& script) { script = {}; }},
      {"resets it", [](Object& script) { script.Call("Reset"); }},
      {"changes its source",
       [](Object& script) {
         // Without the Reset, setting the source would raise an exception, as the script is
         // running.
         script.Call("Reset");
         script.Set("Source", "Print \"new\"");
       }},
      {"runs it in a slice", [](Object& script) { script.Call("PartialRun", 1000); }},
      {"compiles it", [](Object& script) { script.Call("Precompile"); }},
  };
  for (const auto& [what, action] : handlers) {
    for (const char* method : {"Run", "PartialRun"}) {
      SCOPED_TRACE(std::string(what) + " in " + method);
      Object script = host.New("KsScript");
      std::string printed;
      script.On("Print", [&](const auto& arguments) {
        printed += arguments[0].AsString() + ";";
        if (arguments[0].AsString() == "2" && !script.IsNil()) action(script);
        return Value();
      });
      script.Set("Source", source);
      // The call goes through a handle of its own, which stays valid when the handler empties the
      // variable.
      const Object borrowed = Object::Share(script.Get());
      if (std::string(method) == "Run") {
        borrowed.Call("Run");
      } else {
        // Long enough for the whole script, so both methods should print the same.
        borrowed.Call("PartialRun", 10000000);
      }
      // A changed source may stop the old run after "2;". In any case "new" must not appear, since
      // the call under way doesn't take up the new source.
      const bool endsEarly = std::string(what) == "changes its source" && printed == "1;2;";
      EXPECT_TRUE(endsEarly || printed == "1;2;3;end;") << printed;
      // The handler refers to printed, which is destroyed before script, as it was declared later.
      // So the script is let go here, while both still exist.
      script = {};
    }
  }
}

TEST_F(KsScriptTest, AHandlersExceptionReachesTheCaller) {
  const Object script = NewScript("Print \"a\"\nPrint \"b\"");
  script.On("Print", [&](const auto&) -> Value {
    // A block of negative size makes the host raise an exception inside the handler.
    host.New("MemoryBlock", -1);
    return {};
  });
  // Compares the 20 letters of the class name and leaves out the message. The second call shows
  // that the script can be started again after the first exception.
  EXPECT_EQ(Raised([&] { script.Call("Run"); }).substr(0, 20), "OutOfBoundsException");
  EXPECT_EQ(Raised([&] { script.Call("PartialRun", 10000000); }).substr(0, 20),
            "OutOfBoundsException");
}

TEST(OldHostTest, GetsNoScripts) {
  // Loading goes through in a host of this version, but leaves the class out.
  host::Host host({.version = 4.49});
  host.Load("KSScript350");
  EXPECT_FALSE(host.HasClass("KsScript"));
}

}  // namespace
