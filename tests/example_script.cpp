/*
 * Runs small Basic scripts against the host and gives their lines back with what they printed.
 * RunBlock walks the lines and decides which are live, RunLine executes one, and the expression
 * methods call each other from comparisons down to single operands. All of them read from mRest,
 * the part of the current line that isn't used yet, and each takes off what it understood.
 * Variables and arrays stay from one Run to the next. Handlers run in the middle of a line, so
 * Handle has to put the state of that line back.
 */
#include "example_script.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <utility>

namespace {

std::string LowerCase(std::string text) {
  // std::tolower is only defined for values of unsigned char, so the lambda takes the character as
  // one.
  std::transform(text.begin(), text.end(), text.begin(),
                 [](unsigned char c) { return std::tolower(c); });
  return text;
}

// Where the token at the beginning ends: a name, a number, a text in quotes or an operator.
std::size_t TokenLength(std::string_view text) {
  // Nothing left gives length 0, and so the empty token by which ExpectEnd knows the end of a
  // line.
  if (text.empty()) return 0;
  const auto isWord = [](unsigned char c) { return std::isalnum(c) || c == '_'; };
  if (text[0] == '"') {  // two of them inside stand for one
    // In "a""b" the search finds the quote at 2, sees another behind it and goes on to 5, so the
    // length is 6. Without a closing quote the token takes the whole rest.
    std::size_t end = text.find('"', 1);
    while (end < text.size() && text.substr(end + 1).starts_with('"'))
      end = text.find('"', end + 2);
    return std::min(end, text.size() - 1) + 1;
  }
  if (text.starts_with("<>")) return 2;
  if (!isWord(text[0])) return 1;
  const bool isNumber = std::isdigit(static_cast<unsigned char>(text[0]));
  // A dot belongs to a number but not to a name: 1.5 is one token, while a.b is three.
  const auto end = std::find_if_not(text.begin(), text.end(),
                                    [&](char c) { return isWord(c) || (isNumber && c == '.'); });
  return end - text.begin();
}

// Outside of texts and brackets.
std::size_t Find(std::string_view wanted, std::string_view line) {
  bool isText = false;
  int depth = 0;
  for (std::size_t i = 0; i < line.size(); ++i) {
    // A doubled quote inside a text switches twice and so changes nothing. This keeps a // or an =
    // within quotes from being found.
    if (line[i] == '"') isText = !isText;
    if (isText) continue;
    depth += (line[i] == '(') - (line[i] == ')');
    if (depth == 0 && line.substr(i).starts_with(wanted)) return i;
  }
  return std::string_view::npos;
}

std::string WithoutComment(const std::string& line) {
  // If there is no comment, Find returns npos, and substr then takes the whole line. A line of
  // nothing but blanks ends up empty, since npos + 1 is 0.
  const std::string code = line.substr(0, Find("//", line));
  return code.substr(0, code.find_last_not_of(' ') + 1);
}

// For Str and comparisons.
std::string TextOf(const host::Value& value) {
  if (value.IsNil()) return "Nil";
  // Numbers go through double, so that 5 and 5.0 give the same text and compare as equal.
  try {
    std::ostringstream number;
    number << value.AsDouble();
    return number.str();
  } catch (const host::UsageError&) {  // a text, then
    return value.AsString();
  }
}

// YShort(field): the same object, known to be of that class from here on.
const host::Value& Cast(const host::Value& value, const std::string& className) {
  // Nil passes as any class.
  if (value.IsNil() || value.AsObject().IsA(className)) return value;
  throw std::runtime_error("not a " + className);
}

// Hands a list over as separate arguments, which the host wants.
template <class Function>
host::Value Spread(const std::vector<host::Value>& a, Function call) {
  // The number of arguments has to be known when the code is compiled, so each count gets a call
  // of its own.
  switch (a.size()) {
    case 0:
      return call();
    case 1:
      return call(a[0]);
    case 2:
      return call(a[0], a[1]);
    case 3:
      return call(a[0], a[1], a[2]);
    case 4:
      return call(a[0], a[1], a[2], a[3]);
    default:
      throw std::runtime_error("too many arguments for an example");
  }
}

}  // namespace

PageExamples RunExamples(const std::string& path,
                         const std::function<std::string(const std::string&)>& run) {
  PageExamples examples;
  std::ifstream page(path);
  std::string example;
  bool isExample = false;
  for (std::string line; std::getline(page, line);) {
    if (line.starts_with("```")) {
      // An example is run at its closing fence, so one that is never closed is neither shown nor
      // run. A closing fence isn't "```basic" and therefore also ends the state.
      if (isExample) {
        examples.shown += example;
        examples.run += run(example);
        example.clear();
      }
      isExample = line == "```basic";
    } else if (isExample) {
      example += line + '\n';
    }
  }
  return examples;
}

std::string ExampleScript::Run(const std::string& lines) {
  std::istringstream stream(lines);
  mCode.clear();
  for (std::string line; std::getline(stream, line);) mCode.push_back(WithoutComment(line));
  // Each line gets a list of outputs of its own, found by the line's index. It must be as long as
  // mCode before anything runs.
  mPrinted.assign(mCode.size(), {});
  try {
    RunBlock(0, true);
  } catch (const std::exception& failure) {
    mPrinted[mLine].push_back(failure.what());
  }

  std::string result;
  for (std::size_t i = 0; i < mCode.size(); ++i) {
    std::string printed;
    for (const std::string& text : mPrinted[i]) printed += (printed.empty() ? "" : " | ") + text;
    result += mCode[i] + (mPrinted[i].empty() ? "" : "  // " + printed) + '\n';
  }
  return result;
}

// ---- Statements

// Ends at the line that closes the block, and returns it. A block that isn't live is skipped.
std::size_t ExampleScript::RunBlock(std::size_t line, bool isLive) {
  while (line < mCode.size()) {
    mLine = line;
    mRest = mCode[line];
    // Accept takes only the first word of the closing line. What follows it stays in mRest, where
    // the caller can still read it.
    if (Accept("Wend") || Accept("Else") || Accept("End")) return line;
    if (Accept("While")) {
      // In a skipped block the condition isn't evaluated, since it could call the host. The lines
      // are still walked, because nested blocks have to be matched to find the right end.
      const bool goesOn = isLive && Expression().AsBoolean();
      const std::size_t end = RunBlock(line + 1, goesOn);
      // While the condition holds, line stays at the While, which is then evaluated again. If it
      // holds twice, the block runs twice and is then walked a third time, only to find its Wend.
      if (!goesOn) line = end + 1;
    } else if (Accept("Sub") || Accept("Function")) {
      line = RunHandler(line, isLive);
    } else if (Accept("If")) {
      const bool holds = isLive && Expression().AsBoolean();
      std::size_t end = RunBlock(line + 1, holds);
      // The inner block stopped either at "End If", with "If" left over, or at "Else", with
      // nothing left. Only the second case has another block to go through.
      if (Accept("If")) {  // behind the End
        line = end + 1;
        continue;
      }
      end = RunBlock(end + 1, isLive && !holds);
      line = end + 1;
    } else {
      if (isLive) RunLine();
      ++line;
    }
  }
  return line;
}

// Sub Name(parameters) Handles object.Event
//   ...
// End Sub
std::size_t ExampleScript::RunHandler(std::size_t line, bool isLive) {
  std::vector<std::string> parameters;
  for (std::string token = Take(), next; !Accept("Handles"); token = next) {
    next = Take();
    // A name in front of As is a parameter. In "(a As Integer) As Boolean" this takes a, but not
    // the bracket in front of the type of the result.
    if (LowerCase(next) == "as" && token != ")") parameters.push_back(LowerCase(token));
  }
  const std::string object = LowerCase(Take());
  Accept(".");
  const std::string event = Take();
  // The body is only walked here to find its end. It runs when the event comes.
  const std::size_t end = RunBlock(line + 1, false);
  if (isLive) {
    // The lines are copied because the next Run clears mCode, while the handler stays with the
    // object. It also holds `this`, so the script has to live as long as events can come.
    const std::vector<std::string> body(mCode.begin() + line + 1, mCode.begin() + end);
    mVariables.at(object).AsObject().On(event, [=, this](const std::vector<host::Value>& values) {
      for (std::size_t i = 0; i < values.size(); ++i) mVariables[parameters[i]] = values[i];
      return Handle(body);
    });
  }
  return end + 1;
}

// An event comes while another line is being evaluated, so its place is kept and put back
// afterwards. Swapping vectors doesn't move their strings, and so the kept view of the outer line
// stays valid.
host::Value ExampleScript::Handle(std::vector<std::string> body) {
  const std::string_view rest = mRest;
  const std::size_t line = mLine;
  const std::size_t printLine = std::exchange(mPrintLine, PrintLine());
  mCode.swap(body);
  RunBlock(0, true);
  mCode.swap(body);
  mPrintLine = printLine;
  mLine = line;
  mRest = rest;
  // The result is cleared as it is returned, or a later handler without a Return would give it
  // back again.
  return std::exchange(mResult, {});
}

void ExampleScript::RunLine() {
  if (mRest.find_first_not_of(' ') == std::string_view::npos) return;
  if (Accept("Dim")) {
    RunDim();
  } else if (Accept("Print")) {
    // The expression is evaluated first, so what a handler prints meanwhile stands before this
    // text.
    const std::string text = Expression().AsString();
    mPrinted[PrintLine()].push_back(text);
  } else if (Accept("Return")) {
    mResult = Expression();
  } else {
    RunAssignmentOrCall();
  }
  ExpectEnd();
}

void ExampleScript::ExpectEnd() {
  if (const std::string rest = Take(); !rest.empty()) throw std::runtime_error("what is " + rest);
}

// Dim a, b As Class, Dim a As New Class(arguments), Dim texts(last) As String
void ExampleScript::RunDim() {
  std::vector<std::string> names;
  do {
    names.push_back(LowerCase(Take()));
  } while (Accept(","));
  const std::vector<host::Value> bounds = Arguments();
  if (!Accept("As")) throw std::runtime_error("As expected");
  // The number in the brackets is the last index and not the size: texts(2) has the elements 0 to
  // 2.
  if (!bounds.empty()) mArrays[names[0]].resize(bounds[0].AsInteger() + 1);
  const host::Value value = Accept("New") ? New() : NothingOf(Take());
  for (const std::string& name : names) mVariables[name] = value;
}

host::Value ExampleScript::NothingOf(const std::string& type) {
  return mHost.HasClass(type) ? host::Value(mHost.Nil(type)) : host::Value();
}

void ExampleScript::RunAssignmentOrCall() {
  // Only an equals sign with blanks around it, outside of texts and brackets, makes an assignment.
  // Anything else is run as a call whose result is dropped.
  const std::size_t equals = Find(" = ", mRest);
  const std::string_view line = mRest;
  if (equals == std::string_view::npos) {
    Expression();
    return;
  }
  mRest = line.substr(equals + 3);
  const host::Value value = Expression();
  // The right side has to be used up here, because mRest is about to be set to the target, and
  // RunLine then checks only the end of that.
  ExpectEnd();
  const std::string_view target = line.substr(0, equals);
  const std::size_t dot = target.rfind('.');
  if (dot == std::string_view::npos) {
    mRest = target;
    const std::string name = LowerCase(Take());
    // An index means an element of an array. One that is out of range makes at() throw, and the
    // message becomes the comment of the line.
    if (const std::vector<host::Value> index = Arguments(); !index.empty()) {
      mArrays[name].at(index[0].AsInteger()) = value.AsString();
    } else {
      mVariables[name] = value;
    }
    return;
  }
  // The last dot splits the target: for a.b.c the object is a.b, and c is the member that is set.
  mRest = target.substr(0, dot);
  const host::Object object = Expression().AsObject();
  mRest = target.substr(dot + 1);
  const std::string member = Take();
  if (const std::vector<host::Value> index = Arguments(); !index.empty()) {
    object.Assign(member, index[0], value);
  } else {
    object.Set(member, value);
  }
}

// ---- Expressions

host::Value ExampleScript::Expression() {
  // Not applies to the whole comparison behind it: Not a = b means Not (a = b).
  if (Accept("Not")) return !Expression().AsBoolean();
  const host::Value left = Sum();
  if (Accept("=")) return TextOf(left) == TextOf(Sum());
  // Nil is tested for directly here, so that no text has to be made of the object on the left.
  if (Accept("<>")) return Accept("Nil") ? !left.IsNil() : TextOf(left) != TextOf(Sum());
  return left;
}

host::Value ExampleScript::Sum() {
  host::Value sum = Operand();
  // Works from left to right, so 9 - 2 - 3 is 4. A plus joins texts and a minus subtracts whole
  // numbers.
  while (true) {
    if (Accept("+")) {
      sum = sum.AsString() + Operand().AsString();
    } else if (Accept("-")) {
      sum = sum.AsInteger() - Operand().AsInteger();
    } else {
      return sum;
    }
  }
}

host::Value ExampleScript::Operand() {
  host::Value value = Primary();
  while (Accept(".")) value = Member(value.AsObject(), Take());
  return value;
}

host::Value ExampleScript::Primary() {
  if (Accept("New")) return New();
  if (Accept("Nil")) return nullptr;
  if (Accept("True")) return true;
  if (Accept("False")) return false;
  const std::string token = Take();
  if (token.starts_with('"')) {
    std::string text = token.substr(1, token.size() - 2);
    // Each doubled quote becomes one. The step behind the one that is kept lets four in a row
    // become two instead of one.
    for (std::size_t i = 0; (i = text.find("\"\"", i)) != text.npos; ++i) text.erase(i, 1);
    return text;
  }
  if (!token.empty() && std::isdigit(static_cast<unsigned char>(token[0]))) {
    if (token.find('.') != std::string::npos) return std::stod(token);
    return static_cast<std::int32_t>(std::stol(token));
  }
  // The order decides what a name means: arrays, then variables, then Str and Chr, classes, and
  // functions of the host last. A variable therefore hides a function of the same name.
  if (const auto found = mArrays.find(LowerCase(token)); found != mArrays.end()) {
    return found->second;
  }
  if (const auto found = mVariables.find(LowerCase(token)); found != mVariables.end()) {
    return found->second;
  }
  const std::vector<host::Value> arguments = Arguments();
  if (LowerCase(token) == "str") return TextOf(arguments.at(0));
  if (LowerCase(token) == "chr")
    return std::string(1, static_cast<char>(arguments.at(0).AsInteger()));
  if (mHost.HasClass(token)) return Cast(arguments.at(0), token);
  return Spread(arguments, [&](const auto&... all) { return mHost.Call(token, all...); });
}

// Without arguments it can be a property as well.
host::Value ExampleScript::Member(const host::Object& object, const std::string& name) {
  const std::vector<host::Value> arguments = Arguments();
  // The host tells by a UsageError that there is no such property, and only then is the name
  // called as a method.
  if (arguments.empty()) {
    try {
      return object.Get(name);
    } catch (const host::UsageError&) {  // a method, then
    }
  }
  return Spread(arguments, [&](const auto&... all) { return object.Call(name, all...); });
}

host::Value ExampleScript::New() {
  const std::string className = Take();
  return Spread(Arguments(), [&](const auto&... all) { return mHost.New(className, all...); });
}

std::vector<host::Value> ExampleScript::Arguments() {
  std::vector<host::Value> arguments;
  // No brackets and empty brackets both give an empty list, so callers can't tell them apart.
  if (!Accept("(") || Accept(")")) return arguments;
  do {
    arguments.push_back(Expression());
  } while (Accept(","));
  if (!Accept(")")) throw std::runtime_error(") expected");
  return arguments;
}

// ---- Tokens

bool ExampleScript::Accept(std::string_view token) {
  // Compares a whole token without regard to case, so End doesn't match EndValue. If it is another
  // token, the line is put back as it was.
  const std::string_view before = mRest;
  if (LowerCase(Take()) == LowerCase(std::string(token))) return true;
  mRest = before;
  return false;
}

std::string ExampleScript::Take() {
  // With only blanks left, the search gives npos, and the minimum then removes just what is there.
  mRest.remove_prefix(std::min(mRest.find_first_not_of(' '), mRest.size()));
  const std::string token(mRest.substr(0, TokenLength(mRest)));
  mRest.remove_prefix(token.size());
  return token;
}
