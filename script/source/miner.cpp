// Each reader begins at the current token, the first of what it reads, and leaves the first one
// behind it. It takes what it can use and passes over the rest: the parser reads the same text
// later, and finds the errors.
#include "script/source/miner.h"

#include <utility>

#include "script/base/integers.h"
#include "script/ir/link_names.h"
#include "script/source/class_layout.h"
#include "script/source/lexer.h"
#include "script/source/tokens.h"

namespace {

constexpr std::int32_t kNoToken = 0;

std::int32_t current;
std::int32_t behindCurrent = kNoToken;  // read already

void Advance() {
  current = behindCurrent == kNoToken ? NextToken() : std::exchange(behindCurrent, kNoToken);
}

void PutBack(std::int32_t token) {
  behindCurrent = std::exchange(current, token);
}

bool Take(std::int32_t token) {
  if (current != token) return false;
  Advance();
  return true;
}

// The empty text where there is no name.
ScriptString TakeName() {
  if (current != IDENTIFIER) return {};
  const ScriptString name = TokenValue->ToString();
  Advance();
  return name;
}

// The rest of the line, with its end.
void SkipLine() {
  while (current != ENDL && current != kEndOfText) Advance();
  Take(ENDL);
}

// Whether the block ends here, such as a class at End Class. Lines that begin with End are passed
// over.
bool EndsHere(std::int32_t keyword) {
  while (Take(TK_END)) {
    const bool isEnd = current == keyword;
    SkipLine();
    if (isEnd) return true;
  }
  return current == kEndOfText;
}

// Types and parameters.

TypeDescriptor TakeType() {
  const std::int32_t token = current;
  const ScriptString name = TakeName();
  if (!name.IsEmpty()) return {TypeKind::kObject, name};
  if (token != ENDL) Advance();
  switch (token) {
    case TK_INTEGER:
      return TypeKind::kInteger;
    case TK_STRING:
      return TypeKind::kString;
    case TK_SINGLE:
      return TypeKind::kSingle;
    case TK_DOUBLE:
      return TypeKind::kDouble;
    case TK_BOOLEAN:
      return TypeKind::kBoolean;
    case TK_COLOR:
      return TypeKind::kColor;
    case TK_OBJECT:
      return TypeKind::kObject;
    default:
      return {};
  }
}

// The literal, if it fits the type. Parameters of other kinds than these have no default values.
void TakeDefaultValue(ParameterInfo& parameter) {
  const TypeKind kind = parameter.GetType().kind;
  const bool isNegative = Take('-');
  const std::int32_t token = current;
  const SemRef literal = TokenValue;
  if (token != ',' && token != ')' && token != ENDL) Advance();
  const bool isNumber = token == NUMBER || token == REALNUMBER;
  ConstValue value;
  if (kind == TypeKind::kBoolean && (token == TK_TRUE || token == TK_FALSE)) {
    value = literal->GetValue();
  } else if (kind == TypeKind::kString && token == STRING) {
    value = literal->GetValue();
  } else if (isNumber && (kind == TypeKind::kInteger || IsFloatingKind(kind))) {
    const double magnitude = literal->GetValue().GetNumber(literal->GetType().kind);
    const double number = isNegative ? -magnitude : magnitude;
    value = kind == TypeKind::kInteger  ? ConstValue::OfInteger(TruncateToInteger(number))
            : kind == TypeKind::kSingle ? ConstValue::OfSingle(static_cast<float>(number))
                                        : ConstValue::OfDouble(number);
  } else {
    return;
  }
  parameter.SetValue(value);
  parameter.mode = ParameterMode::kOptional;
}

// Up to the comma or the end of the list.
SmartRef<ParameterInfo> TakeParameter() {
  const auto parameter = MakeRef<ParameterInfo>();
  bool isByRef = false;
  bool isArray = false;
  while (current != ',' && current != ')' && current != ENDL && current != kEndOfText) {
    if (current == IDENTIFIER) {
      parameter->SetName(TakeName());
    } else if (Take(TK_BYREF)) {
      isByRef = true;
    } else if (Take('(')) {
      isArray = true;
      Take(')');
    } else if (Take(TK_AS)) {
      parameter->SetType(TakeType());
    } else if (Take('=')) {
      if (!isByRef && !isArray) TakeDefaultValue(*parameter);
    } else {
      Advance();
    }
  }
  const TypeDescriptor type = parameter->GetType();
  if (isArray) {
    parameter->SetType(TypeDescriptor::Array(type, 1));
  } else if (isByRef) {
    parameter->SetType(TypeDescriptor::ByRef(type));
  }
  return parameter;
}

void AddParameter(FunctionInfo& function, SmartRef<ParameterInfo> parameter) {
  const TypeDescriptor& type = parameter->GetType();
  const TypeKind kind = type.Is(TypeKind::kArray) ? type.elementKind : type.ValueKind();
  if (kind != TypeKind::kNone) {
    ScriptString name = function.GetName();
    function.SetName({});
    function.SetName(MangleParameterType(std::move(name), type));
  }
  function.AddParameter(std::move(parameter));
}

// False where there is no list.
bool TakeParameterList(FunctionInfo& function) {
  if (!Take('(')) return false;
  while (!Take(')')) {
    if (current == ENDL || current == kEndOfText) break;
    AddParameter(function, TakeParameter());
    Take(',');
  }
  return true;
}

SmartRef<ParameterInfo> HiddenParameter(const char* name, const ClassInfo& owner) {
  const auto parameter = MakeRef<ParameterInfo>();
  parameter->SetName(name);
  parameter->SetType({TypeKind::kObject, owner.GetName()});
  return parameter;
}

// Functions, methods and events.

// Behind the word Handles:  source.Event  names the method after the event.
void TakeHandlesClause(FunctionInfo& method, ClassInfo& owner) {
  if (Take(TK_EVENT)) {
    owner.AddBinding({method.GetScriptName(), method.GetName(), {}});
    return;
  }
  const ScriptString source = TakeName();
  if (!Take('.')) return;
  const ScriptString event = TakeName();
  method.SetScriptName(InsertQualifier(event, source));
  method.SetName(MangleMemberName(owner.GetName(), method.GetScriptName()));
  owner.AddBinding({event, method.GetName(), source});
}

// At Sub or Function. `owner` is null outside classes.
FunctionRef TakeHeader(ClassInfo* owner) {
  const bool isFunction = current == TK_FUNCTION;
  Advance();
  const auto function = MakeRef<FunctionInfo>();
  function->SetScriptName(TakeName());
  function->SetName(function->GetScriptName());
  if (owner) {
    function->SetName(MangleMemberName(owner->GetName(), function->GetName()));
    AddParameter(*function, HiddenParameter("self", *owner));
  }
  if (TakeParameterList(*function) && isFunction && Take(TK_AS)) function->SetType(TakeType());
  if (owner && Take(TK_HANDLES)) TakeHandlesClause(*function, *owner);
  return function;
}

// What no line of a procedure's body begins with.
bool BeginsDeclaration(std::int32_t token) {
  switch (token) {
    case TK_SUB:
    case TK_FUNCTION:
    case TK_CLASS:
    case TK_INTERFACE:
    case TK_MODULE:
    case TK_PUBLIC:
    case TK_PRIVATE:
    case TK_PROTECTED:
      return true;
    default:
      return false;
  }
}

// Up to End Sub or End Function. Where that is missing, the next declaration is known nevertheless,
// so that the parser comes as far as to the fault itself.
void SkipBody(std::int32_t keyword) {
  for (; current != kEndOfText && !BeginsDeclaration(current); SkipLine()) {
    if (!Take(TK_END)) continue;
    if (current == keyword) return SkipLine();
    if (BeginsDeclaration(current)) return PutBack(TK_END);  // of the class around it, for one
  }
}

FunctionRef MineProcedure(ClassInfo* owner, Visibility visibility) {
  const std::int32_t keyword = current;
  FunctionRef function = TakeHeader(owner);
  function->visibility = visibility;
  if (owner) function->callKind = CallKind::kVirtual;
  SkipLine();
  SkipBody(keyword);
  return function;
}

// Behind New Event.
FunctionRef MineEvent(const ClassInfo& owner) {
  const auto event = MakeRef<FunctionInfo>();
  event->SetScriptName(TakeName());
  event->SetName(event->GetScriptName());
  event->AddParameter(HiddenParameter("me", owner));
  event->callKind = CallKind::kEvent;
  event->visibility = Visibility::kOwn;
  TakeParameterList(*event);
  if (Take(TK_AS)) event->SetType(TakeType());
  return event;
}

// Variables and fields.

SmartRef<VariableInfo> MakeVariable(const ScriptString& name, const TypeDescriptor& type,
                                    Visibility visibility) {
  auto variable = MakeRef<VariableInfo>();
  variable->SetName(name);
  variable->SetType(type);
  variable->visibility = visibility;
  return variable;
}

// Commas and one, for (3, 4); 0 without brackets.
std::uint32_t TakeBounds() {
  std::uint32_t count = 0;
  while (Take('(')) {
    count++;
    while (current != ')' && current != ENDL && current != kEndOfText) {
      if (current == ',') count++;
      Advance();
    }
    Take(')');
  }
  return count;
}

//   a, b(3, 4) As Integer, c As String
SimpleVector<SmartRef<VariableInfo>> TakeVariables(Visibility visibility) {
  SimpleVector<SmartRef<VariableInfo>> variables;
  SimpleVector<std::pair<ScriptString, std::uint32_t>> names;  // with their dimensions
  while (current == IDENTIFIER) {
    const ScriptString name = TakeName();
    names.Append({name, TakeBounds()});
    if (Take(TK_AS)) {
      const TypeDescriptor type = TakeType();
      if (type.Is(TypeKind::kNone)) break;
      for (const auto& [variable, dimensions] : names) {
        variables.Append(MakeVariable(
            variable, dimensions ? TypeDescriptor::Array(type, dimensions) : type, visibility));
      }
      names.Clear();
    }
    if (!Take(',')) break;
  }
  return variables;
}

void AddField(ClassInfo& owner, const SmartRef<VariableInfo>& field) {
  field->offset = owner.dataSize;
  owner.dataSize += SizeOfType(field->GetType());
  owner.AddField(field);
}

// The object lies in a hidden field. The program reaches it through two methods with the member's
// name, of which the setter hooks up the event handlers.
void MineEventMember(ClassInfo& owner, Visibility visibility) {
  const ScriptString name = TakeName();
  TakeBounds();
  const TypeDescriptor type = Take(TK_AS) ? TakeType() : TypeDescriptor(TypeKind::kObject);
  AddField(owner, MakeVariable(ScriptStringConcat("#", name), type, Visibility::kOwn));

  const auto getter = MakeRef<FunctionInfo>();
  const auto setter = MakeRef<FunctionInfo>();
  for (const FunctionRef& accessor : {getter, setter}) {
    accessor->SetScriptName(name);
    accessor->SetName(MangleMemberName(owner.GetName(), name));
    accessor->visibility = visibility;
    accessor->callKind = CallKind::kVirtual;
    AddParameter(*accessor, HiddenParameter("self", owner));
  }
  getter->SetType(type);
  const auto value = MakeRef<ParameterInfo>();
  value->SetName("value");
  value->SetType(type);
  AddParameter(*setter, value);
  owner.AddMethod(getter);
  owner.AddMethod(setter);
  owner.AddWithEventsName(name);
}

// The area through which an object is used as this interface; see RuntimeInterfaceArea.
void MineImplements(ClassInfo& owner) {
  const ScriptString interfaceName = TakeName();
  owner.AddInterfaceName(interfaceName);
  for (const char* const part : {"__altBase", "__interfaceVtable", "__interfaceClassPtr"}) {
    AddField(owner, MakeVariable(MangleMemberName(interfaceName, part), TypeKind::kByRef,
                                 Visibility::kPublic));
  }
}

// Classes, interfaces and modules.

Visibility TakeVisibility() {
  if (Take(TK_PRIVATE) || Take(TK_PROTECTED)) return Visibility::kPrivate;
  Take(TK_PUBLIC);
  return Visibility::kPublic;
}

// One line, or a whole method.
void MineClassMember(ClassInfo& info) {
  const Visibility visibility = TakeVisibility();
  if (current == TK_SUB || current == TK_FUNCTION) {
    info.AddMethod(MineProcedure(&info, visibility));
    return;
  }
  if (Take(TK_IMPLEMENTS)) {
    MineImplements(info);
  } else if (Take(TK_INHERITS)) {
    if (info.GetType().className.IsEmpty()) info.SetType({TypeKind::kObject, TakeName()});
  } else if (Take(TK_NEW)) {
    if (Take(TK_EVENT)) info.AddEvent(MineEvent(info));
  } else {
    Take(TK_DIM);
    if (Take(TK_WITHEVENTS)) {
      MineEventMember(info, visibility);
    } else {
      for (const SmartRef<VariableInfo>& field : TakeVariables(visibility)) AddField(info, field);
    }
  }
  SkipLine();
}

// The function that gives the class's table. It is the last of the class's own methods.
void AddLookupMethod(ClassInfo& info) {
  const auto lookup = MakeRef<FunctionInfo>();
  lookup->SetScriptName("__Lookup");
  lookup->SetName(MangleMemberName(info.GetName(), "__Lookup"));
  lookup->SetType(TypeKind::kClassReference);
  lookup->visibility = Visibility::kOwn;
  info.AddMethod(lookup);
}

// At Class or Interface.
ClassRef MineClass() {
  const std::int32_t keyword = current;
  Advance();
  auto info = MakeRef<ClassInfo>();
  info->SetName(TakeName());
  info->SetType(TypeKind::kObject);
  info->isInterface = keyword == TK_INTERFACE;
  SkipLine();
  while (!EndsHere(keyword)) {
    if (!info->isInterface) {
      MineClassMember(*info);
      continue;
    }
    if (current == TK_SUB || current == TK_FUNCTION) {
      const FunctionRef method = TakeHeader(info.Get());
      method->callKind = CallKind::kVirtual;
      info->AddMethod(method);
    }
    SkipLine();
  }
  AddLookupMethod(*info);
  return info;
}

SmartRef<ModuleInfo> MineModule() {
  Advance();
  auto module = MakeRef<ModuleInfo>();
  module->SetName(TakeName());
  SkipLine();
  while (!EndsHere(TK_MODULE)) {
    const Visibility visibility = TakeVisibility();
    if (current == TK_SUB || current == TK_FUNCTION) {
      const FunctionRef function = MineProcedure(nullptr, visibility);
      function->SetName(MangleMemberName(module->GetName(), function->GetName()));
      module->AddFunction(function);
      continue;
    }
    Take(TK_DIM);
    for (SmartRef<VariableInfo>& variable : TakeVariables(visibility)) {
      module->AddVariable(std::move(variable));
    }
    SkipLine();
  }
  return module;
}

void MineProgram(ModuleInfo& program) {
  for (Advance(); current != kEndOfText;) {
    if (current == TK_SUB || current == TK_FUNCTION) {
      program.AddFunction(MineProcedure(nullptr, Visibility::kPublic));
    } else if (current == TK_CLASS || current == TK_INTERFACE) {
      program.AddClass(MineClass());
    } else if (current == TK_MODULE) {
      const SmartRef<ModuleInfo> module = MineModule();
      program.AddModule(module);
      // The program calls them like its own.
      for (const FunctionRef& function : module->GetFunctions()) {
        if (function->visibility == Visibility::kPublic) program.AddFunction(function);
      }
    } else {
      SkipLine();
    }
  }
}

}  // namespace

void MineDeclarations(const char* text, ModuleInfo& module) {
  ResetLexer(text);
  MineProgram(module);
  ResolveClasses(module);
}

FunctionRef ParseHostMethodDeclaration(const ScriptString& declaration) {
  ResetLexer(declaration.CStr());
  Advance();
  const Visibility visibility = current == TK_PRIVATE ? Visibility::kOwn : Visibility::kPublic;
  if (!Take(TK_PRIVATE)) Take(TK_PUBLIC);
  if (current != TK_SUB && current != TK_FUNCTION) return {};
  FunctionRef function = TakeHeader(nullptr);
  function->visibility = visibility;
  return function;
}

SmartRef<VariableInfo> ParseHostPropertyDeclaration(const ScriptString& declaration) {
  ResetLexer(declaration.CStr());
  Advance();
  const Visibility visibility = current == TK_PRIVATE ? Visibility::kPrivate : Visibility::kPublic;
  if (!Take(TK_PRIVATE) && !Take(TK_PUBLIC)) Take(TK_DIM);
  const SimpleVector<SmartRef<VariableInfo>> variables = TakeVariables(visibility);
  return variables.IsEmpty() ? SmartRef<VariableInfo>() : variables[0];
}
