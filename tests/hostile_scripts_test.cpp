// Scripts that try to bring down their host: by failing everywhere, by never ending, and by having
// the host change the script that is running. They run as a whole, and in time slices of random
// length. For a long run, say how many slices in KESK_HOSTILE_SLICES.

#include <gtest/gtest.h>
#include <ucontext.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <iostream>
#include <iterator>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "host/host_fixture.h"
#ifndef __SANITIZE_ADDRESS__
#include "heap_limit.h"
#endif

namespace {

using host::Object;
using host::Value;

// Plays scripts against a host and compares what they print, or just sees that control comes back.
// A Player holds one script. Its Print handler passes the text to Obey, which either carries it
// out as a call on the script that is still running or appends it to what was printed. The methods
// of the context object give orders through Obey too. The fixture loads the plugin and registers
// the context's class, which has to happen before a Player is made. The tests that limit the heap
// are left out under the address sanitizer.
struct HostileScript {
  const char* name;
  const char* source;
  const char* printed;  // null if it never ends
};

// What a script prints in angle brackets is an order to its host; see Player. Each run-time error
// counts as a printed "!".
const HostileScript kScripts[] = {
    {"endless recursion", R"(
Sub Deeper(n As Integer)
  Dim text As String
  text = Str(n)
  Deeper n + 1
End Sub
Deeper 1
Print "end")",
     "!end;"},
    {"recursion that goes on in a clause", R"(
Dim calls As Integer
Sub Deeper()
  calls = calls + 1
  Deeper
Exception
  If calls Mod 100 <> 0 Then
    Deeper
  End If
End Sub
Deeper
Print "end")",
     nullptr},
    {"recursion through constructors", R"(
Class Doll
  Dim inner As Doll
  Sub Doll()
    inner = New Doll
  End Sub
End Class
Dim d As Doll
d = New Doll
Print "end")",
     "!end;"},
    {"destructors that make objects", R"(
Class Phoenix
  Sub ~Phoenix()
    Dim another As Phoenix
    another = New Phoenix
  End Sub
End Class
Dim p As Phoenix
p = New Phoenix
p = Phoenix(Nil)
Print "end")",
     nullptr},
    {"endless loop", "Do\nLoop", nullptr},
    {"endless jumps", "again:\nGoTo again", nullptr},
    {"endless loop that prints", "Do\nPrint \"<other>\"\nLoop", nullptr},
    {"divisions by zero", R"(
Dim i, zero As Integer
Function Divide(a As Integer) As Integer
  Return a \ zero + a Mod zero
End Function
For i = 1 To 3
  zero = Divide(i) + i - i
Next
Print Str(1 / zero)
i = 1 \ zero
Print "never")",
     "!!!!!!inf;!"},
    {"nil everywhere", R"(
Interface Speaker
  Sub Speak()
End Interface
Class Thing
  Implements Speaker
  Dim name As String
  Dim other As Thing
  Dim list() As Thing
  Sub Speak()
    Print name
  End Sub
End Class
Dim missing As Thing
Dim speaker As Speaker
Dim v As Variant
Sub Attempt(what As Integer)
  Select Case what
  Case 1
    Print missing.name
  Case 2
    missing.name = "x"
  Case 3
    missing.other.other.name = "x"
  Case 4
    missing.Speak
  Case 5
    speaker.Speak
  Case 6
    missing.list.Append(missing)
  Case 7
    missing = missing.list(0)
  Case 8
    Raise RuntimeException(Nil)
  Case 9
    Print Str(v) + Str(IntegerValue(v))
  End Select
Exception e As NilObjectException
  Print "nil"
End Sub
Dim i As Integer
For i = 1 To 9
  Attempt i
Next)",
     "!nil;!nil;!nil;!nil;!nil;!nil;!nil;!nil;00;"},
    {"exceptions from destructors during the clean-up", R"(
Class Bomb
  Sub ~Bomb()
    Print "b"
    Raise New RuntimeException
  End Sub
End Class
Function Explode() As String
  Dim a, b, c As Bomb
  a = New Bomb
  b = New Bomb
  c = New Bomb
  Return "text" + Str(1)
End Function
Sub Survive()
  Dim a As Bomb
  a = New Bomb
  Print Explode
Exception
  Print "caught"
End Sub
Dim list() As Bomb
list.Append(New Bomb)
list.Append(New Bomb)
Survive
Print Explode + "end")",
     "b;!!!b;!!!b;!!!!caught;b;!!!b;!!!b;!!!b;!!!!end;b;!!!b;!!!"},
    {"changes of itself", R"(
Class Witness
  Sub ~Witness()
    Print "<run>"
    Print "<reset>"
    Print "<slice>"
  End Sub
End Class
Dim w As Witness
Dim i As Integer
w = New Witness
For i = 1 To 3
  Print "<slice>"
  Print "<compile>"
  Print "<reset>"
  Print "<other>"
Next
w = New Witness
Print "end")",
     "end;end;end;end;end;end;end;"},
    {"another source while it runs", "Dim i As Integer\nFor i = 1 To 9\nPrint \"<source>\"\nNext",
     ""},
    {"another context while it runs",
     "Leave\nPrint Greet(\"hello\", \"a\")\nLeave\nPrint Greet(\"hello\", \"b\")",
     "hello a;hello b;"},
    {"dropped while it runs", "Print \"<drop>\"\nPrint \"end\"", "end;"},
    {"failing whenever it runs", "Print \"<run after errors>\"\nRaise New RuntimeException", ""},
    {"running itself for ever", "Print \"<run forever>\"", "!"},
};

// The host of one script, which may order it to do things to the script while it runs.
class Player {
 public:
  // The handlers keep this, and they have to be in place before a test starts the script, since
  // what they collect is what it compares.
  Player(host::Host& host, const HostileScript& script) : mScript(host.New("KsScript")) {
    mScript.On("Print", [this](const auto& arguments) {
      Obey(arguments[0].AsString());
      return Value();
    });
    // Gives the prompt back as the answer, so a script can choose how long the answer is.
    mScript.On("Input", [](const auto& arguments) { return arguments[0]; });
    mScript.On("RuntimeError", [this](const auto&) {
      // Once the order has been given, an error starts the script again and isn't counted. That is
      // why the script that fails whenever it runs is expected to print nothing, not even "!".
      if (mRunsAfterErrors) {
        Call("Run");
      } else {
        printed += "!";
      }
      return Value();
    });
    mScript.On("CompilerError", [this](const auto& arguments) {
      printed += "error in line " + std::to_string(arguments[0].AsInteger() + 1) + ";";
      return Value();
    });
    const Object context = host.New("Guest");
    // The guest has to know its player before the script gets it as its context, because Leave and
    // Greet look the player up there.
    PlayerOf(context.Get()) = this;
    mScript.Set("Context", context);
    mScript.Set("Source", std::string(script.source));
  }
  // The handlers and the guest hold the address of this player, so a copy would have its script's
  // output written to the first one.
  Player(const Player&) = delete;
  Player& operator=(const Player&) = delete;

  // Without a reference of the player's own, so that the script can lose its last one meanwhile.
  template <class... Arguments>
  void Call(const char* method, Arguments... arguments) {
    // After "<drop>" there is no script left, and later calls do nothing.
    if (mScript.IsNil()) return;
    Object borrowed = Object::Adopt(mScript.Get());
    try {
      // An exception that the call raises ends here, so that the release below is reached and the
      // caller goes on.
      borrowed.Call(method, arguments...);
    } catch (const host::RaisedException&) {
    }
    // Gives up the pointer without counting down, because no reference was taken for it above.
    borrowed.Release();
  }
  int State() const { return mScript.IsNil() ? 0 : mScript.Get("State").AsInteger(); }

  // Mostly called from the script's own Print, so the calls made here reach a script that is in
  // the middle of a statement. A text that isn't an order is kept with a ";" after it: "end"
  // becomes "end;".
  void Obey(const std::string& text) {
    if (text == "<run forever>") {
      Call("Run");
    } else if (text == "<run>") {
      // Bounds the runs that start one another. The first order makes the depth 1 and runs, one
      // given during that run makes it 2 and runs, and a third makes it 3 and is ignored.
      mDepth++;
      if (mDepth < 3) Call("Run");
      mDepth--;
    } else if (text == "<run after errors>") {
      mRunsAfterErrors = true;
    } else if (text == "<slice>") {
      Call("PartialRun", 1000);
    } else if (text == "<reset>") {
      Call("Reset");
    } else if (text == "<compile>") {
      Call("Precompile");
    } else if (text == "<source>") {
      Call("Reset");
      // What the script prints during the reset is obeyed as well, so mScript may be nil by now.
      if (!mScript.IsNil()) mScript.Set("Source", "Print \"new\"");
    } else if (text == "<context>") {
      Call("Reset");
      if (!mScript.IsNil()) mScript.Set("Context", nullptr);
    } else if (text == "<drop>") {
      // Gives up the player's reference while the script's Print is still under way. What the
      // script prints afterwards still arrives here, as the "end;" expected of it shows.
      mScript = {};
    } else if (text == "<other>") {
      // Two things can be missing: the place to look at, and a player in it.
      if (other && *other) (*other)->Call("PartialRun", 1000);
    } else if (text == "<allocate>") {
      // Finds out whether the host itself could still get 100000 bytes at this moment. The block
      // is given back at once, so asking changes nothing.
      void* const block = std::malloc(100000);
      printed += block ? "room;" : "no room;";
      std::free(block);
    } else {
      printed += text + ";";
    }
  }

  static Player*& PlayerOf(HostObject* guest);

  std::string printed;
  // Points to the place and not to the player, so it stays valid when the player there is
  // replaced.
  const std::unique_ptr<Player>* other = nullptr;  // whoever sits there

 private:
  Object mScript;
  int mDepth = 0;
  bool mRunsAfterErrors = false;
};

// The class of the context object, which has itself replaced in the middle of a call.
PluginClassRecord guestClass;

// Returns a reference into the guest's instance data, so that the constructor of Player can store
// its address through it.
Player*& Player::PlayerOf(HostObject* guest) {
  return *InstanceData<Player*>(guest, guestClass);
}

// Takes the context away from the script while this method of the context is still running.
void Leave(HostObject* guest) {
  Player::PlayerOf(guest)->Obey("<context>");
}

HostString* Greet(HostObject* guest, HostString* greeting, HostString* name) {
  // The context goes before the texts are read, so the answer comes out right only if both
  // arguments outlive the change.
  Player::PlayerOf(guest)->Obey("<context>");
  // The caller takes over the reference to the new string.
  return host::String(std::string(HostStringText(greeting)) + " " + HostStringText(name)).Release();
}

PluginMethodRecord guestMethods[] = {
    {Entry(Leave), nullptr, "Leave()"},
    {Entry(Greet), nullptr, "Greet(greeting As String, name As String) As String"}};

class HostileScriptTest : public HostTest {
 protected:
  // The record is filled in anew for each test, because every test has its own fixture object. An
  // instance has room for one pointer, the one that PlayerOf returns.
  HostileScriptTest() {
    host.Load("KSScript350");
    guestClass = {.name = "Guest",
                  .dataSize = sizeof(Player*),
                  .methods = guestMethods,
                  .methodCount = std::size(guestMethods)};
    host.RegisterClass(guestClass);
  }
};

TEST_F(HostileScriptTest, RunsToItsEnd) {
  for (const HostileScript& each : kScripts) {
    // Run wouldn't come back from these. They get their turn in time slices further down.
    if (!each.printed) continue;
    SCOPED_TRACE(each.name);
    Player player(host, each);
    player.Call("Run");
    EXPECT_EQ(player.printed, each.printed);
  }
}

// The arguments of a single call may need more than the stack has left at its limit.
TEST_F(HostileScriptTest, PassesManyArgumentsWhereTheStackEnds) {
  // Take gets 20000 arguments, while Deeper has 500 variables, v0 to v499. One call of Take thus
  // needs about forty times the room of a level of Deeper, and is likely to be what meets the
  // limit first.
  std::string parameters = "a0 As Double";
  std::string arguments = "0";
  std::string locals = "v0";
  for (int i = 1; i < 20000; i++) {
    parameters += ", a" + std::to_string(i) + " As Double";
    arguments += ", 0";
    if (i < 500) locals += ", v" + std::to_string(i);
  }
  // Deeper raises an exception even if Take succeeds, and its handler calls Deeper again. So the
  // recursion goes on either way until the stack gives out.
  const std::string source = "Sub Take(" + parameters + ")\nEnd Sub\nSub Deeper()\nDim " + locals +
                             " As Double\nTake " + arguments +
                             "\nRaise New RuntimeException\nException\nDeeper\nEnd Sub\n"
                             "Deeper\nPrint \"end\"";
  Player player(host, {"many arguments", source.c_str(), ""});
  player.Call("Run");
  // How many errors come before depends on the depth that the stack allows, so just the end is
  // compared.
  EXPECT_TRUE(player.printed.ends_with("!end;")) << player.printed;
}

#ifndef __SANITIZE_ADDRESS__
TEST_F(HostileScriptTest, LeavesItsHostMemory) {
  // The member decides how large a Box is, so memory runs out with objects of quite different
  // sizes.
  for (const char* const member : {"numbers(1) As Integer", "numbers(30) As Integer",
                                   "numbers(500) As Integer", "number As Integer"}) {
    // Fill chains boxes until there is no memory, and then asks for a block while the chain is
    // still held by first. The second Fill starts from that full heap. Setting first to Nil lets
    // go of the whole chain at once.
    const std::string source = "Class Box\nDim " + std::string(member) + R"(
  Dim text As String
  Dim following As Box
End Class
Dim first As Box
Dim order As String
Sub Fill()
  Dim made As Box
  Do
    made = New Box
    made.text = Str(123456)
    made.following = first
    first = made
  Loop
Exception
  Print order
End Sub
order = "<allocate>"
Fill
Fill
first = Box(Nil)
Print "end")";
    SCOPED_TRACE(member);
    Player player(host, {"", source.c_str(), ""});
    // Compiled before the limit is set, so that the limit of 20 MiB bears on the run alone.
    player.Call("Precompile");
    const HeapLimit limit(20 << 20);
    player.Call("Run");
    std::erase(player.printed, '!');
    // One "room;" for each Fill: even with the heap full of boxes, the host must still get its
    // block.
    EXPECT_EQ(player.printed, "room;room;end;");
  }
}

// A text that doesn't fit leaves the variable as it was.
TEST_F(HostileScriptTest, KeepsItsTextsWhereThereIsNoMemory) {
  // Each way doubles a text until that fails. In way 2 a text of 20 becomes 20 + 10 + 10, and in
  // way 4 each "0" brings two, so 10 characters with one zero become 20 with two. The length is
  // taken before each step: with text at 20 and the others at 10 it is 40, and it must still be 40
  // after a step that failed.
  const char* const source = R"(
Class Box
  Dim text As String
End Class
Dim common As String
Sub Grow(way As Integer)
  Dim text, before As String
  Dim box As Box
  Dim length As Integer
  box = New Box
  common = "0123456789"
  text = common
  box.text = common
  Do
    length = Len(text) + Len(common) + Len(box.text)
    Select Case way
    Case 1
      text = text + text
    Case 2
      text = text + "0123456789" + Mid(text, 11)
    Case 3
      text = Mid(text, 2) + Left(text, 1) + text
    Case 4
      text = ReplaceAll(text, "0", "01234567890")
    Case 5
      common = common + common
    Case 6
      box.text = Uppercase(box.text + box.text)
    End Select
  Loop
Exception e As OutOfMemoryException
  If Len(text) + Len(common) + Len(box.text) = length Then
    Print "kept"
  End If
End Sub
Dim way As Integer
For way = 1 To 6
  Grow way
Next
common = ""
Print "<allocate>"
Do
  common = common + "some text"
Loop)";
  Player player(host, {"", source, ""});
  player.Call("Precompile");
  // Measured after compiling, so that the comparison at the end covers just what the run leaves
  // behind.
  const std::size_t before = heapUsed;
  player.printed.clear();
  const HeapLimit limit(20 << 20);
  player.Call("Run");
  EXPECT_EQ(player.printed, "!kept;!kept;!kept;!kept;!kept;!kept;room;!");
  // The texts were megabytes long, so a single one that wasn't freed would exceed this allowance.
  EXPECT_LT(heapUsed, before + 1000);
}

// The host doesn't get an empty text instead.
TEST_F(HostileScriptTest, TellsOfTextsForWhichTheHostHasNoMemory) {
  // Six rounds of fifteenfold growth make 15^6 = 11390625 characters. Two such texts don't fit in
  // 20 MiB, so handing one over as a copy fails. Cut to 8000000, the text and one copy fit, but a
  // third doesn't.
  const char* const source = R"(
Dim text As String
Sub Hand(way As Integer)
  Select Case way
  Case 1
    Print text
  Case 2
    Print Greet("hello", text)
  Case 3
    text = Left(text, 8000000)
    Print Input(text)  // the answer has room, its copy hasn't
  End Select
Exception e As OutOfMemoryException
  Print "kept"
End Sub
Dim i As Integer
text = "0"
For i = 1 To 6
  text = ReplaceAll(text, "0", "000000000000000")
Next
For i = 1 To 3
  Hand i
Next)";
  Player player(host, {"", source, ""});
  player.Call("Precompile");
  const HeapLimit limit(20 << 20);
  player.Call("Run");
  EXPECT_EQ(player.printed, "!kept;!kept;!kept;");
}

TEST_F(HostileScriptTest, KeepsItsSourceWhereThereIsNoMemoryForAnother) {
  const Object script = host.New("KsScript");
  script.Set("Source", "Print \"a\"");
  // Made before the limit is set. At 1 MiB it is twice what the limit then allows, so it is the
  // script's copy that fails.
  const Value longSource = std::string(1 << 20, ' ');
  const HeapLimit limit(1 << 19);
  EXPECT_EQ(Raised([&] { script.Set("Source", longSource); }), "OutOfMemoryException: ");
  EXPECT_EQ(script.Get("Source").AsString(), "Print \"a\"");
}

// A program for whose exceptions there is no memory doesn't begin.
TEST_F(HostileScriptTest, BeginsNothingWhereThereIsNoMemory) {
  // Fill packs the heap with ever shorter texts, of 100000 characters, then 75000, then 56250,
  // until even texts of 2 characters find no room. Only then does it order a nested run.
  const char* const source = R"(
Dim kept() As String
Sub Fill(length As Integer)
  Dim text As String
  text = "0123456789"
  While Len(text) < length
    text = text + text
  Wend
  Do
    kept.Append Left(text, length)
  Loop
Exception
  If length > 2 Then
    Fill length * 3 \ 4
  Else
    Print "<run>"
  End If
End Sub
Print "begin"
Fill 100000
Print "end")";
  Player player(host, {"", source, ""});
  player.Call("Precompile");
  const HeapLimit limit(20 << 20);
  player.Call("Run");
  std::erase(player.printed, '!');
  // A nested run that had begun would have printed a second "begin;".
  EXPECT_EQ(player.printed, "begin;end;");
}

// When the stack is used up as well, thousands of functions pass on the one exception that is left.
// It is reported once, and perhaps that there was no memory for the right one's class.
TEST_F(HostileScriptTest, PassesOnInSilenceWhereThereIsNoMemory) {
  // The text grows by 17 characters a call, and the callers still hold theirs: the 101st call has
  // one of 1700. Memory use therefore grows with the square of the depth.
  const char* const source = R"(
Sub Deeper(text As String)
  Deeper text + "longer and longer"
End Sub
Deeper ""
Print "end")";
  Player player(host, {"", source, ""});
  player.Call("Precompile");
  const HeapLimit limit(20 << 20);
  player.Call("Run");
  // Shows the size and not the text, which could be thousands of marks long.
  EXPECT_TRUE(player.printed == "!end;" || player.printed == "!!end;") << player.printed.size();
}
#endif

void RunOnStack(Player& player, std::size_t size) {
  // Static because the function given to makecontext takes no arguments and can't capture any. A
  // call within a call would overwrite them.
  static ucontext_t outside, inside;
  static Player* running;
  running = &player;
  std::vector<char> stack(size);
  getcontext(&inside);
  inside.uc_stack = {.ss_sp = stack.data(), .ss_flags = 0, .ss_size = stack.size()};
  // When the function on the new stack returns, control continues after swapcontext. The vector
  // has to live until then.
  inside.uc_link = &outside;
  makecontext(
      &inside, [] { running->Call("Run"); }, 0);
  swapcontext(&outside, &inside);
}

// Hosts with coroutines have stacks whose size nobody knows.
TEST_F(HostileScriptTest, RunsOnAnyStack) {
  Player player(host, {"", "Sub Greet()\nPrint \"hello\"\nEnd Sub\nGreet", ""});
  RunOnStack(player, 1 << 20);
  EXPECT_EQ(player.printed, "hello;");
}

TEST_F(HostileScriptTest, HasMoreVariablesThanItsStackHasRoomFor) {
  std::string source = "Dim sum As Double";
  std::string parameters = "a As Double";
  std::string arguments = "0";
  for (int i = 0; i < 20000; i++) {
    const std::string name = "v" + std::to_string(i);
    source += "\nDim " + name + " As Double";
    parameters += ", " + name + " As Double";
    arguments += ", 0";
  }
  for (int i = 0; i < 20000; i++) {
    // Starts a new statement every 50 variables: v0 to v49 make the first sum, v50 begins the
    // second.
    source += (i % 50 == 0 ? "\nsum = v" : " + v") + std::to_string(i);
  }
  const std::pair<std::string, const char*> programs[] = {
      {source + "\nPrint \"hello\"", "hello;"},
      {"Sub Take(" + parameters + ")\nEnd Sub\nTake " + arguments, "!"}};
  for (const auto& [program, printed] : programs) {
    Player player(host, {"", program.c_str(), ""});
    player.Call("Precompile");
    // The stack has 131072 bytes. At eight bytes each, 20001 values need 160008, so neither
    // program can keep them all there. The first must run nevertheless, and the second must end
    // with one error.
    RunOnStack(player, 128 << 10);
    EXPECT_EQ(player.printed, printed);
  }
}

// Each one's handler lets the other one go on, which runs already, on its way here.
TEST_F(HostileScriptTest, GiveEachOtherTimeSlices) {
  const HostileScript script = {"mutual", "Do\nPrint \"<other>\"\nLoop", nullptr};
  std::vector<std::unique_ptr<Player>> players(2);
  for (auto& player : players) player = std::make_unique<Player>(host, script);
  players[0]->other = &players[1];
  players[1]->other = &players[0];
  // Nothing is compared. The test passes if these calls come back, although the scripts are
  // endless and call into each other.
  for (int i = 0; i < 10; i++) players[i % 2]->Call("PartialRun", 2000);
}

unsigned Setting(const char* name, unsigned value) {
  const char* const text = std::getenv(name);
  // A text that isn't a number counts as 0, and then no slices run.
  return text ? static_cast<unsigned>(std::strtoul(text, nullptr, 10)) : value;
}

TEST_F(HostileScriptTest, RunsInSlicesWhileOthersDo) {
  using Clock = std::chrono::steady_clock;
  constexpr const char* kOrders[] = {"<run>",    "<slice>",   "<reset>", "<compile>",
                                     "<source>", "<context>", "<drop>",  "<other>"};
  // The fixed seed makes the choices the same each time, though where a slice ends still depends
  // on the clock.
  std::mt19937 random(1);
  const auto below = [&](std::size_t limit) { return random() % limit; };
  const auto isEndless = [](const HostileScript* script) { return !script->printed; };

  std::unique_ptr<Player> players[4];
  const HostileScript* scripts[std::size(players)] = {};
  Clock::duration longestDelay{};
  for (unsigned left = Setting("KESK_HOSTILE_SLICES", 300); left > 0; left--) {
    const std::size_t i = below(std::size(players));
    std::unique_ptr<Player>& player = players[i];
    // About one time in twenty, a player is replaced wherever its script happens to be, so scripts
    // are also destroyed half-way.
    if (!player || below(20) == 0) {
      scripts[i] = &kScripts[below(std::size(kScripts))];
      player = std::make_unique<Player>(host, *scripts[i]);
    }
    // May be an empty place or the player's own, in which case the script gives itself a slice
    // while it runs.
    player->other = &players[below(std::size(players))];
    const char* const order = kOrders[below(std::size(kOrders))];
    SCOPED_TRACE(std::string(scripts[i]->name) + order);
    // Orders come between two slices here, not from within the script. An endless script isn't
    // told to run as a whole, since that wouldn't return.
    if (below(10) == 0 && !(isEndless(scripts[i]) && std::string(order) == "<run>")) {
      player->Obey(order);
    }
    const std::chrono::microseconds slice(below(4000));
    const Clock::time_point start = Clock::now();
    player->Call("PartialRun", static_cast<std::int32_t>(slice.count()));
    // The time beyond the slice: 1700 microseconds for a slice of 1500 count as 200. A script that
    // stops early gives a negative value, which never replaces the initial zero.
    longestDelay = std::max(longestDelay, Clock::now() - start - slice);
  }
  std::cout << "longest delay: "
            << std::chrono::duration_cast<std::chrono::milliseconds>(longestDelay).count()
            << " ms\n";
}

}  // namespace
