// The state of one compilation, and what every translator does with it: declaring and finding
// names, making temporaries and labels, reporting errors. There is one compilation at a time.
#pragma once

#include "script/ir/declarations.h"
#include "script/ir/semantic_value.h"

// An error in the source: its number and the count of line ends that had been read.
struct CompileError {
  std::uint8_t number = 0;
  std::int32_t line = 0;

  bool operator==(const CompileError&) const = default;
};

// The numbers that hosts and their users know.
enum : std::uint8_t {
  kErrorTooDeep = 1,       // blocks or expressions nested too deeply, or no memory
  kErrorTypeMismatch = 2,  // types that don't go together
  kErrorSyntax = 5,
  kErrorTooManyArguments = 6,
  kErrorTooFewArguments = 7,
  kErrorNoMatchingFunction = 9,  // functions of that name, but none that takes these arguments
  kErrorDefaultValue = 10,       // of another type than its parameter
  kErrorUnknownName = 11,
  kErrorOperator = 12,  // one that doesn't go with the type
  kErrorNotBoolean = 13,
  kErrorArrayBound = 14,  // not an Integer
  kErrorNotAnArray = 16,
  kErrorTooFewIndexes = 17,
  kErrorTooManyIndexes = 18,
  kErrorWholeArray = 19,  // can't be assigned to
  kErrorArrayAsVariant = 20,
  kErrorNotAVariable = 21,  // given for a ByRef parameter
  kErrorDeclaredTwice = 22,
  kErrorAmbiguousCall = 24,  // several overloads fit
  kErrorOtherSuperclass = 25,
  kErrorNewInterface = 26,
  kErrorNotAnInterface = 27,  // after Implements
  kErrorInheritsInterface = 28,
  kErrorMethodMissing = 29,  // one that an interface of the class has
  kErrorNoObject = 30,       // a method outside a class
  kErrorUnusedResult = 31,
  kErrorSelfOutsideMethod = 32,
  kErrorMeOutsideMethod = 33,
  kErrorReturnValue = 34,     // where nothing is to be returned
  kErrorNotAnException = 35,  // in a Catch clause
  kErrorNotAMethod = 37,      // but a function of the program
  kErrorWithEventsType = 38,  // not an object
  kErrorUnknownEvent = 39,    // of a Handles clause
  kErrorDestructor = 40,      // with parameters
  kErrorSuperOutsideClass = 41,
  kErrorNoSuperclass = 42,
};

// A place that GoTo statements lead to.
struct NamedLabel {
  std::int32_t number = 0;
  std::int32_t line = 0;  // where it was first met
  bool isPlaced = false;
};

class SrcContext {
 public:
  SrcContext();
  SrcContext(const SrcContext&) = delete;
  SrcContext& operator=(const SrcContext&) = delete;
  ~SrcContext();

  SmartRef<Scope> currentScope;
  SimpleVector<SmartRef<Scope>>
      scopes;                          // all that were ever opened, by number; 0 is the global one
  IRCode programCode;                  // of the whole program, once it has been parsed
  SmartRef<ModuleInfo> programModule;  // the class model
  SimpleVector<CompileError> errors;
  SimpleVector<SemRef> selectStack;  // the selectors of the open Select Case statements
  TypeDescriptor returnType;         // of the function being translated; none for a Sub
  ClassRef currentClass;             // being translated, or empty
  SmartRef<ModuleInfo> currentModule;

  // The number of the next label; labels of GoTo statements have numbers from here as well.
  std::int32_t nextLabel = 1;
  NameMap<NamedLabel> namedLabels;  // of the procedure being translated
};

// Set from BeginParse until that context ends.
extern SrcContext* CurrentContext;

void BeginParse(SrcContext& context);

// Line ends that the lexer has read so far. The lexer alone sets it.
std::int32_t CurrentLine();
void SetCurrentLine(std::int32_t line);

// An error that a translator has found. Translation goes on; the parse ends at the end of the
// statement.
void ReportCompileError(std::uint8_t number, std::int32_t line = CurrentLine());
// Whether there was one in this parse.
bool HasReportedError();
// What the parser itself reports: doesn't stop the parse, which ends anyway.
void ReportParserError(std::uint8_t number);

// Names. The text of the value is the name, its type that of the symbol.
void DeclareVariable(const SemRef& name);
// Error 22 if the current scope has the name already. Gives the name back.
SemRef DeclareUnique(const SemRef& name);
// The symbol that the name means here, or an empty handle.
SemRef LookupIdentifier(const SemRef& name);

// A variable for a value that the translation needs. `base` helps to read the code. A borrowed one
// is for a text or object that surely lives as long as the value is used.
SemRef NewTemporary(const TypeDescriptor& type, const char* base,
                    Ownership ownership = Ownership::kOwned);

// The number of the new scope, which becomes the current one. A function's scope begins with its
// exception slot.
std::int32_t OpenScope(ScopeKind kind, const ScriptString& name = {});
// The scope around it becomes the current one. Its symbols stay.
void CloseScope();

// Labels are Integer constants.
IROperand NewLabel();
// At the end of a loop or procedure.
void PatchExitJumps(IRCode& code, const IROperand& label);
void PatchReturnJumps(IRCode& code, const IROperand& label);
