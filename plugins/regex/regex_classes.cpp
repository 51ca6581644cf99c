// The script classes of the regular-expression plug-in: RegEx searches and replaces as its
// RegExOptions say, and gives a RegExMatch for each match found.
#include <atomic>
#include <cstddef>
#include <cstring>
#include <exception>
#include <iterator>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <utility>

#include "glue/host_services.h"
#include "glue/plugin_main.h"
#include "plugins/regex/matcher/compiled_pattern.h"
#include "plugins/regex/matcher/replacement.h"

namespace {

struct RegExData;

// The host reads and writes most fields in place: Booleans are single bytes, 0 or 1.
struct RegExOptionsData {
  // Not a counted reference, as the RegEx already holds one to its options. SetLineEndType uses it
  // to drop the compiled pattern, and DestroyRegEx clears it.
  RegExData* owner = nullptr;  // none for one that a script made
  bool CaseSensitive = false;
  bool TreatTargetAsOneLine = false;
  bool DotMatchAll = false;
  bool Greedy = true;
  LineEndType lineEndType = LineEndType::kCrOrLf;
  bool UTF8 = false;
  // The host changes the Booleans without notice, so PrepareRegEx compares these flags with newly
  // computed ones to see whether the compiled pattern still fits. The initial 0 needs no special
  // care: with no compiled pattern, one is made in any case.
  int compileFlags = 0;  // PCRE's, which the owner's pattern was compiled with
  bool StringBeginIsLineBegin = true;
  bool StringEndIsLineEnd = true;
  bool MatchEmpty = true;
  int execFlags = 0;  // the same for those of its execution
  bool ReplaceAllMatches = false;
};

// Every string and object here holds one reference.
struct RegExData {
  CompiledPattern* compiledPattern = nullptr;  // owned; none until it is needed
  bool hasTarget = false;                      // an empty target can be a nil string
  HostObject* Options = nullptr;
  HostString* SearchPattern = nullptr;
  HostString* ReplacementPattern = nullptr;
  HostString* targetString = nullptr;
  // A byte offset into targetString. A match or replacement moves it on, which is how the calls
  // without arguments continue.
  std::int32_t SearchStartPosition = 0;
};

// A match keeps its own offsets and references to its strings, so it stays valid when its RegEx
// goes on to another target or is destroyed. The offsets count bytes in targetString and mean
// nothing with another string.
struct RegExMatchData {
  MatchOffsets offsets{};
  HostString* targetString = nullptr;
  HostString* replacementString = nullptr;
  std::int32_t SubExpressionCount = 0;  // pairs of `offsets` that are set
};

// Declared ahead because the accessors below need the records, while the records, defined near the
// end, name functions that use the accessors.
extern PluginClassRecord regExClass;
extern PluginClassRecord regExOptionsClass;
extern PluginClassRecord regExMatchClass;

// The type that the last search or replacement used, which \n follows when a RegExMatch expands a
// replacement pattern: a match doesn't know its RegEx.
std::atomic<LineEndType> currentLineEndType = LineEndType::kCrOrLf;

// Like the two accessors after it, this passes the instance on untested. Functions that a script
// can call must rule out nil before.
RegExData& RegExOf(HostObject* instance) {
  return *InstanceData<RegExData>(instance, regExClass);
}

RegExOptionsData& OptionsOf(HostObject* instance) {
  return *InstanceData<RegExOptionsData>(instance, regExOptionsClass);
}

RegExMatchData& MatchOf(HostObject* instance) {
  return *InstanceData<RegExMatchData>(instance, regExMatchClass);
}

template <class Data, PluginClassRecord& record>
void Construct(HostObject* instance) {
  // Builds the data in the memory that belongs to the instance, which gives the fields their
  // initial values, such as true for Greedy. No C++ destructor runs later, so references must be
  // given back by the class's destructor function.
  new (InstanceData(instance, &record)) Data;
}

// The view holds no reference: it may be used only while something else keeps the string.
std::string_view TextOf(const HostString* string) {
  return {HostStringText(string), static_cast<std::size_t>(HostStringLength(string))};
}

// Adds the reference that a field or a caller is to own. Nil stays nil.
HostString* Shared(HostString* string) {
  if (string) KeskLockString(string);
  return string;
}

// The field is nil before the reference is given back, so a second call does nothing.
void Release(HostString*& string) {
  if (string) KeskUnlockString(std::exchange(string, nullptr));
}

// Locks first: the two may be the same string, held by this field alone.
void AssignString(HostString*& field, HostString* string) {
  HostString* old = std::exchange(field, Shared(string));
  Release(old);
}

// Runs `action` for the host, which no C++ exception may reach: all that is thrown here comes from
// texts that don't fit into memory. The result is nil then.
template <class Action>
auto Guarded(Action action) -> decltype(action()) {
  try {
    return action();
  } catch (const std::exception&) {
    // Both the std::length_error of too long an expansion and the std::bad_alloc of NewString end
    // here, and the script can't tell them apart.
    RaiseHostException("OutOfMemoryException");
    return {};
  }
}

// A copy of the text, or zeros to be filled in place if it is null.
HostString* NewString(const char* text, std::size_t length) {
  HostString* const string = KeskBuildString(text, length);
  // An empty text may come back as a nil string, so null means failure only if there were bytes to
  // hold.
  if (!string && length > 0) throw std::bad_alloc();
  return string;
}

// RegExOptions

void FreeCompiledPattern(RegExData* regEx) {
  // Null is allowed, for options without an owner. The field must become null too, since that is
  // what makes PrepareRegEx compile again.
  if (regEx) delete std::exchange(regEx->compiledPattern, nullptr);
}

// CaseSensitive, TreatTargetAsOneLine and Greedy say the opposite of PCRE's flags, so these are
// set when the option is off. The initial options give PCRE_CASELESS | PCRE_MULTILINE.
int ComputeCompileFlags(const RegExOptionsData& options) {
  return (options.CaseSensitive ? 0 : PCRE_CASELESS) |
         (options.TreatTargetAsOneLine ? 0 : PCRE_MULTILINE) |
         (options.DotMatchAll ? PCRE_DOTALL : 0) | (options.Greedy ? 0 : PCRE_UNGREEDY) |
         (options.UTF8 ? PCRE_UTF8 : 0);
}

// All three options are the opposite of their flags: with the initial values, all true, the result
// is 0.
int ComputeExecFlags(const RegExOptionsData& options) {
  return (options.StringBeginIsLineBegin ? 0 : PCRE_NOTBOL) |
         (options.StringEndIsLineEnd ? 0 : PCRE_NOTEOL) | (options.MatchEmpty ? 0 : PCRE_NOTEMPTY);
}

std::int32_t GetLineEndType(HostObject* instance) {
  return instance ? static_cast<std::int32_t>(OptionsOf(instance).lineEndType) : 0;
}

void SetLineEndType(HostObject* instance, std::uint32_t, std::int32_t value) {
  if (!instance) return;
  RegExOptionsData& options = OptionsOf(instance);
  // Values outside 0 to 4 become 0; 5 and -1 do, for example.
  const auto type = static_cast<LineEndType>(value >= 0 && value <= 4 ? value : 0);
  // The type is in neither set of flags, so PrepareRegEx wouldn't notice the change. The pattern
  // has to be dropped here, but is kept if the type stays the same.
  if (type != options.lineEndType) FreeCompiledPattern(options.owner);
  options.lineEndType = type;
}

// RegEx

void ConstructRegEx(HostObject* instance) {
  RegExData* regEx = new (InstanceData(instance, &regExClass)) RegExData;
  // The reference to the new options stays with the RegEx until DestroyRegEx. If none could be
  // made, Options is nil and PrepareRegEx refuses to work.
  regEx->Options = PluginNewInstance("RegExOptions");
  if (regEx->Options) OptionsOf(regEx->Options).owner = regEx;
}

void DestroyRegEx(HostObject* instance) {
  RegExData& regEx = RegExOf(instance);
  if (regEx.Options) {
    // Must come before the reference is given up: options that outlive the RegEx would otherwise
    // reach into its memory when their LineEndType changes.
    OptionsOf(regEx.Options).owner = nullptr;  // a script may still hold them
    KeskUnlockObject(std::exchange(regEx.Options, nullptr));
  }
  FreeCompiledPattern(&regEx);
  Release(regEx.SearchPattern);
  Release(regEx.ReplacementPattern);
  Release(regEx.targetString);
}

void SetSearchPattern(HostObject* instance, std::uint32_t, HostString* pattern) {
  if (!instance) return;
  AssignString(RegExOf(instance).SearchPattern, pattern);
  // Compiling waits for the next search or replacement, so an invalid pattern raises its exception
  // there and not at the assignment.
  FreeCompiledPattern(&RegExOf(instance));
}

// Copies the values of `other`; the RegEx keeps its own options object.
void SetOptions(HostObject* instance, std::uint32_t, HostObject* other) {
  if (!instance || !other || !RegExOf(instance).Options) return;
  HostObject* own = RegExOf(instance).Options;
  RegExOptionsData& to = OptionsOf(own);
  const RegExOptionsData& from = OptionsOf(other);
  // This goes through the setter, which drops the compiled pattern if the type differs. The
  // Booleans can simply be copied, as PrepareRegEx finds their changes by the flags. compileFlags
  // and execFlags are left alone: they describe the RegEx's own compiled pattern, and copying them
  // could hide that it is out of date.
  SetLineEndType(own, 0, GetLineEndType(other));
  to.CaseSensitive = from.CaseSensitive;
  to.TreatTargetAsOneLine = from.TreatTargetAsOneLine;
  to.DotMatchAll = from.DotMatchAll;
  to.Greedy = from.Greedy;
  to.UTF8 = from.UTF8;
  to.ReplaceAllMatches = from.ReplaceAllMatches;
  to.StringBeginIsLineBegin = from.StringBeginIsLineBegin;
  to.StringEndIsLineEnd = from.StringEndIsLineEnd;
  to.MatchEmpty = from.MatchEmpty;
}

// Compiles the pattern if need be. On failure the script gets an exception.
bool PrepareRegEx(RegExData& regEx) {
  if (!regEx.Options) return false;
  RegExOptionsData& options = OptionsOf(regEx.Options);
  const int compileFlags = ComputeCompileFlags(options);
  const int execFlags = ComputeExecFlags(options);
  // The execution flags count as well, because Compile is given them too. ReplaceAllMatches is in
  // neither set, so switching it keeps the compiled pattern.
  if (compileFlags != options.compileFlags || execFlags != options.execFlags) {
    FreeCompiledPattern(&regEx);
    options.compileFlags = compileFlags;
    options.execFlags = execFlags;
  }
  // Stands before the early return, so that a search with an already compiled pattern sets the
  // type as well.
  currentLineEndType = options.lineEndType;
  if (regEx.compiledPattern) return true;

  const std::string pattern(TextOf(regEx.SearchPattern));
  std::string error;
  // PCRE takes a pattern as a C string, which would end at the first NUL and silently lose the
  // rest.
  if (pattern.find('\0') != std::string::npos) {
    error = "SearchPattern contains a null";
  } else {
    // The field is a plain pointer, so ownership passes to it here and ends in
    // FreeCompiledPattern. After a failure it is null, and the next call compiles again and raises
    // the exception again.
    regEx.compiledPattern =
        CompiledPattern::Compile(pattern, options.lineEndType, compileFlags, execFlags, error)
            .release();
  }
  if (!regEx.compiledPattern) {
    RaiseHostException("RegExSearchPatternException", error.c_str());
  }
  return regEx.compiledPattern != nullptr;
}

void SetTarget(RegExData& regEx, HostString* target, std::int32_t startPosition) {
  AssignString(regEx.targetString, target);
  // Set for a nil string too, which is an empty target. Only a RegEx that never got a target lacks
  // it.
  regEx.hasTarget = true;
  regEx.SearchStartPosition = startPosition;
}

HostObject* ExecuteSearch(RegExData& regEx) {
  // Without a target the result is nil, with no exception.
  if (!regEx.hasTarget || !PrepareRegEx(regEx)) return nullptr;
  MatchOffsets offsets;
  const int groups =
      regEx.compiledPattern->Match(TextOf(regEx.targetString), regEx.SearchStartPosition, offsets);
  // The target and the position stay as they are, so a later search starts from the same byte.
  if (groups == 0) return nullptr;
  HostObject* instance = PluginNewInstance("RegExMatch");
  // The position hasn't moved yet, so the match isn't skipped by the next search.
  if (!instance) return nullptr;
  RegExMatchData& match = MatchOf(instance);
  match.offsets = offsets;
  match.SubExpressionCount = groups;
  AssignString(match.targetString, regEx.targetString);
  // The match takes the replacement pattern as it is now. Assigning another one to the RegEx later
  // doesn't change what Replace() of this match gives.
  AssignString(match.replacementString, regEx.ReplacementPattern);
  // After b was found in abc the offsets are 1 and 2, and the next search starts at byte 2.
  regEx.SearchStartPosition = offsets[1];
  return instance;
}

// Replaces in the target, and returns it.
HostString* ReplaceInTarget(RegExData& regEx) {
  if (regEx.hasTarget && PrepareRegEx(regEx)) {
    const RegExOptionsData& options = OptionsOf(regEx.Options);
    const auto replaced =
        ReplaceMatches(*regEx.compiledPattern, TextOf(regEx.targetString),
                       regEx.SearchStartPosition, TextOf(regEx.ReplacementPattern),
                       LineEndChar(options.lineEndType), options.ReplaceAllMatches);
    if (replaced) {
      // Made before the old target is released: if this throws, the target and the position are
      // still those from before.
      HostString* text = NewString(replaced->text.data(), replaced->text.size());
      Release(regEx.targetString);
      // The new string already comes with the reference that the field is to hold. AssignString
      // would add a second one, which nobody would give back.
      regEx.targetString = text;
      regEx.SearchStartPosition = replaced->position;
    }
  }
  // One reference stays with the field, this one goes to the caller. Without a match, or if the
  // pattern can't be compiled, the target is returned unchanged.
  return Shared(regEx.targetString);
}

HostObject* SearchAgain(HostObject* instance) {
  if (!instance) return nullptr;
  return Guarded([&] { return ExecuteSearch(RegExOf(instance)); });
}

HostObject* SearchFrom(HostObject* instance, HostString* target, std::int32_t startPosition) {
  if (!instance) return nullptr;
  // The target is kept, so that SearchAgain and later calls without arguments work on it.
  SetTarget(RegExOf(instance), target, startPosition);
  return SearchAgain(instance);
}

HostObject* Search(HostObject* instance, HostString* target) {
  return SearchFrom(instance, target, 0);
}

// Works on the text that the last replacement left, from behind what was inserted there.
HostString* ReplaceAgain(HostObject* instance) {
  if (!instance) return nullptr;
  return Guarded([&] { return ReplaceInTarget(RegExOf(instance)); });
}

HostString* ReplaceFrom(HostObject* instance, HostString* target, std::int32_t startPosition) {
  if (!instance) return nullptr;
  SetTarget(RegExOf(instance), target, startPosition);
  return ReplaceAgain(instance);
}

HostString* Replace(HostObject* instance, HostString* target) {
  return ReplaceFrom(instance, target, 0);
}

// RegExMatch

void DestroyRegExMatch(HostObject* instance) {
  Release(MatchOf(instance).targetString);
  Release(MatchOf(instance).replacementString);
}

std::int32_t GetSubExpressionCount(HostObject* instance) {
  return instance ? MatchOf(instance).SubExpressionCount : 0;
}

// The expansion of the pattern alone, not the target with it.
HostString* ExpandMatchReplacement(HostObject* instance, HostString* replacementPattern) {
  // The count is 0 in an instance that ExecuteSearch didn't fill. There is no match to expand
  // then.
  if (!instance || MatchOf(instance).SubExpressionCount == 0) return nullptr;
  const RegExMatchData& match = MatchOf(instance);
  const std::string_view target = TextOf(match.targetString);
  const std::string_view pattern = TextOf(replacementPattern);
  const MatchedText matched{target.data(), match.offsets, match.SubExpressionCount,
                            target.substr(0, match.offsets[0]), target.substr(match.offsets[1])};
  return Guarded([&] {
    // Measured first, then filled in place. The length doesn't depend on the line-end type, as \n
    // always gives a single byte.
    HostString* expansion = NewString(nullptr, ReplacementLength(pattern, matched));
    // An empty expansion may be a nil string, with nothing to write.
    if (expansion) {
      // The text starts one byte into the buffer.
      WriteReplacement(expansion->buffer + 1, pattern, matched, LineEndChar(currentLineEndType));
    }
    return expansion;
  });
}

HostString* ExpandOwnReplacement(HostObject* instance) {
  return instance ? ExpandMatchReplacement(instance, MatchOf(instance).replacementString) : nullptr;
}

// False, with an exception for the script, if there is no such group.
bool HasSubExpression(HostObject* instance, std::int32_t number) {
  if (!instance) {
    RaiseHostException("NilObjectException");
    return false;
  }
  // 0 is the whole match. For (x)?a(b) found in ab the count is 3: 1 passes although that group
  // took no part, and 3 raises the exception.
  if (number >= 0 && number < MatchOf(instance).SubExpressionCount) return true;
  RaiseHostException("OutOfBoundsException");
  return false;
}

HostString* SubExpressionString(HostObject* instance, std::int32_t number) {
  if (!HasSubExpression(instance, number)) return nullptr;
  const RegExMatchData& match = MatchOf(instance);
  // Group n has its start at 2n and its end at 2n + 1; group 1 uses the offsets 2 and 3.
  const int start = match.offsets[2 * number];
  if (start < 0) return nullptr;  // took no part
  return Guarded([&] {
    return NewString(HostStringText(match.targetString) + start,
                     match.offsets[2 * number + 1] - start);
  });
}

// The start is counted in bytes, also for UTF-8. -1 stands for a group that took no part, and is
// also returned along with the exceptions.
std::int32_t SubExpressionStart(HostObject* instance, std::int32_t number) {
  return HasSubExpression(instance, number) ? MatchOf(instance).offsets[2 * number] : -1;
}

// Registration

PluginPropertyRecord Field(const char* name, const char* typeName, std::size_t offset,
                           HostFunction setter = kDirectField) {
  // The host reads the field at this offset itself, and also writes it unless a setter is given. A
  // setter is needed where storing the value isn't enough.
  return {.name = name,
          .typeName = typeName,
          .getter = kDirectField,
          .setter = setter,
          .fieldOffset = static_cast<std::uint32_t>(offset)};
}

// SearchPattern and Options have setters because the compiled pattern depends on them. The other
// two are only read when a search or replacement runs.
PluginPropertyRecord regExProperties[] = {
    Field("SearchPattern", "String", offsetof(RegExData, SearchPattern), Entry(SetSearchPattern)),
    Field("ReplacementPattern", "String", offsetof(RegExData, ReplacementPattern)),
    Field("Options", "RegExOptions", offsetof(RegExData, Options), Entry(SetOptions)),
    Field("SearchStartPosition", "Integer", offsetof(RegExData, SearchStartPosition)),
};

// The declarations must agree with the parameters of the functions beside them, where the instance
// comes first and isn't declared. No compiler compares the two.
PluginMethodRecord regExMethods[] = {
    {Entry(Search), nullptr, "Search(TargetString as String) as RegExMatch"},
    {Entry(SearchFrom), nullptr,
     "Search(TargetString as String, SearchStartPosition as Integer) as RegExMatch"},
    {Entry(SearchAgain), nullptr, "Search() as RegExMatch"},
    {Entry(Replace), nullptr, "Replace(TargetString as String) as String"},
    {Entry(ReplaceFrom), nullptr,
     "Replace(TargetString as String, SearchStartPosition as Integer) as String"},
    {Entry(ReplaceAgain), nullptr, "Replace() as String"},
};

// The Booleans are written in place and take effect at the next search or replacement. LineEndType
// needs functions, for its range and for dropping the compiled pattern.
PluginPropertyRecord regExOptionsProperties[] = {
    Field("DotMatchAll", "Boolean", offsetof(RegExOptionsData, DotMatchAll)),
    Field("CaseSensitive", "Boolean", offsetof(RegExOptionsData, CaseSensitive)),
    Field("ReplaceAllMatches", "Boolean", offsetof(RegExOptionsData, ReplaceAllMatches)),
    Field("StringBeginIsLineBegin", "Boolean", offsetof(RegExOptionsData, StringBeginIsLineBegin)),
    Field("StringEndIsLineEnd", "Boolean", offsetof(RegExOptionsData, StringEndIsLineEnd)),
    Field("MatchEmpty", "Boolean", offsetof(RegExOptionsData, MatchEmpty)),
    Field("TreatTargetAsOneLine", "Boolean", offsetof(RegExOptionsData, TreatTargetAsOneLine)),
    Field("Greedy", "Boolean", offsetof(RegExOptionsData, Greedy)),
    {.name = "LineEndType",
     .typeName = "Integer",
     .getter = Entry(GetLineEndType),
     .setter = Entry(SetLineEndType)},
    Field("UTF8", "Boolean", offsetof(RegExOptionsData, UTF8)),
};

PluginPropertyRecord regExMatchProperties[] = {
    {.name = "SubExpressionCount", .typeName = "Integer", .getter = Entry(GetSubExpressionCount)}};

PluginMethodRecord regExMatchMethods[] = {
    {Entry(ExpandOwnReplacement), nullptr, "Replace() as String"},
    {Entry(ExpandMatchReplacement), nullptr, "Replace(ReplacementPattern as string) as String"},
    {Entry(SubExpressionString), nullptr, "SubExpressionString(MatchNumber as Integer) as String"},
    {Entry(SubExpressionStart), nullptr, "SubExpressionStart(MatchNumber as Integer) as Integer"},
};

// dataSize must be the size of the struct that the constructor builds in the instance and that
// RegExOf reads; the same goes for the other classes with data.
PluginClassRecord regExClass = {.name = "RegEx",
                                .dataSize = sizeof(RegExData),
                                .constructor = ConstructRegEx,
                                .destructor = DestroyRegEx,
                                .properties = regExProperties,
                                .propertyCount = std::size(regExProperties),
                                .methods = regExMethods,
                                .methodCount = std::size(regExMethods)};

// No destructor: the data holds no references, as owner isn't counted.
PluginClassRecord regExOptionsClass = {
    .name = "RegExOptions",
    .dataSize = sizeof(RegExOptionsData),
    .constructor = Construct<RegExOptionsData, regExOptionsClass>,
    .properties = regExOptionsProperties,
    .propertyCount = std::size(regExOptionsProperties)};

PluginClassRecord regExMatchClass = {.name = "RegExMatch",
                                     .dataSize = sizeof(RegExMatchData),
                                     .constructor = Construct<RegExMatchData, regExMatchClass>,
                                     .destructor = DestroyRegExMatch,
                                     .properties = regExMatchProperties,
                                     .propertyCount = std::size(regExMatchProperties),
                                     .methods = regExMatchMethods,
                                     .methodCount = std::size(regExMatchMethods)};

PluginClassRecord regExExceptionClass = {.name = "RegExException", .superName = "RuntimeException"};

// A script that catches RegExException gets this one too. PrepareRegEx raises it by its name, so
// the two strings must stay equal.
PluginClassRecord regExSearchPatternExceptionClass = {.name = "RegExSearchPatternException",
                                                      .superName = "RegExException"};

void RegisterRegExClasses() {
  constexpr double kOldestHost = 3.5;
  // An older host gets none of the classes, and no message about it.
  if (KeskGetKSVersion() < kOldestHost) return;
  PluginRegisterClass(&regExClass);
  PluginRegisterClass(&regExOptionsClass);
  PluginRegisterClass(&regExMatchClass);
  PluginRegisterClass(&regExExceptionClass);
  PluginRegisterClass(&regExSearchPatternExceptionClass);
}

}  // namespace

// Outside the unnamed namespace, so that it can be called from other translation units.
void RegisterPlugin() {
  RegisterRegExClasses();
}
