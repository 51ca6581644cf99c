// Calls of functions, methods and context members, and events raised.
#include "script/base/program_layout.h"
#include "script/translate/arguments.h"
#include "script/translate/emitters.h"

namespace {

IROperand NameOfFunction(const FunctionInfo& function) {
  return NameOperand(function.GetName(), function.isBuiltIn ? Callee::kLibrary : Callee::kProgram);
}

// Total(a, b)
//
//   PutP a; PutP b; Call Total%ii -> result
void EmitDirectCall(const FunctionInfo& function, std::span<const SemRef> arguments,
                    const IROperand& result, SemCode& code) {
  ArgumentPasser passer(function, arguments, false, code);
  passer.Convert();
  passer.Put();
  code.Emit(IROpcode::Call, NameOfFunction(function), EmptyOperand, result);
  passer.Release();
}

// A member of the context object, at a fixed address. Texts go there and come back as strings of
// the host.
void EmitHostCall(const FunctionInfo& function, std::span<const SemRef> arguments,
                  const IROperand& result, SemCode& code) {
  ArgumentPasser passer(function, arguments, false, code);
  passer.Convert();
  passer.MakeHostTexts();
  passer.Put();
  const IROperand address = IntegerOperand(static_cast<std::int32_t>(function.slot));
  if (!function.GetType().Is(TypeKind::kString)) {
    code.Emit(IROpcode::CallInd, address, EmptyOperand, result);
  } else {
    const IROperand text = NewTemporary(TypeKind::kInteger, "hosttext")->GetOperand();
    code.Emit(IROpcode::CallInd, address, EmptyOperand, text);
    passer.ReleaseHostTexts();
    code.Emit(IROpcode::PutP, text);
    code.Emit(IROpcode::Call, NameOperand(kTakeHostText, Callee::kLibrary), EmptyOperand, result);
  }
  passer.Release();
}

// shape.Draw(x)
//
//   the object behind a ByRef, and a nil test
//   for a variable whose type is an interface: PeekO shape -> object
//   x
//   PeekI shape + 4 -> methods; PeekI methods + 8 * slot -> method
//   PutP object; PutP x; Call* method
//
// A method that no subclass overrides is called by its name.
void EmitVirtualCall(const FunctionInfo& method, std::span<const SemRef> arguments,
                     const IROperand& result, SemCode& code) {
  if (!Check(!arguments.empty(), "FunctionCalls")) return;
  ArgumentPasser passer(method, arguments.subspan(1), true, code);
  const SemRef receiver = passer.KeepReceiver(arguments[0]);
  EmitNilTest(receiver, code);

  SemRef object = receiver;
  const ClassRef receiverClass = ClassOfValue(receiver);
  if (receiverClass && receiverClass->isInterface) {
    object = NewTemporary(TypeKind::kObject, "object", Ownership::kBorrowed);
    code.Emit(IROpcode::PeekO, receiver->GetOperand(), EmptyOperand, object->GetOperand());
  }
  passer.Convert(object);
  if (object == receiver && receiverClass && !method.isOverridden) {
    passer.Put();
    code.Emit(IROpcode::Call, NameOfFunction(method), EmptyOperand, result);
    return passer.Release();
  }

  const IROperand methods = NewTemporary(TypeKind::kClassReference, "methods")->GetOperand();
  const IROperand address = NewTemporary(TypeKind::kInteger, "method")->GetOperand();
  code.Emit(IROpcode::PeekI, receiver->GetOperand(),
            IntegerOperand(offsetof(RuntimeObject, methods)), methods);
  code.Emit(IROpcode::PeekI, methods, IntegerOperand(sizeof(RuntimeMethod) * method.slot), address);
  passer.Put();
  code.Emit(IROpcode::CallInd, address, EmptyOperand, result);
  passer.Release();
}

// Changed(x), where Changed is an event of the class. Its handler, if there is one, gets the object
// that raises the event first.
//
//   PeekI self - 12 * (number + 1) -> handler; IfEQi handler, 0 -> done
//   x, and the handler again, which may be gone
//   PutP self; PutP x; Call* handler
//   done:
void EmitEventRaise(const FunctionInfo& event, std::span<const SemRef> arguments,
                    const IROperand& result, SemCode& code) {
  if (!Check(!arguments.empty(), "FunctionCalls")) return;
  ArgumentPasser passer(event, arguments.subspan(1), true, code);
  const SemRef object = TakeOperand(arguments[0], code);
  const IROperand handler = NewTemporary(TypeKind::kInteger, "handler")->GetOperand();
  const IROperand done = NewLabel();
  const IROperand place = IntegerOperand(EventOffset(event.slot));
  code.Emit(IROpcode::PeekI, object->GetOperand(), place, handler);
  code.Emit(IROpcode::IfEQi, handler, OperandZero, done);
  passer.Convert(object);
  if (passer.MayRunProgram()) {
    code.Emit(IROpcode::PeekI, object->GetOperand(), place, handler);
    code.Emit(IROpcode::IfEQi, handler, OperandZero, done);
  }
  passer.Put();
  code.Emit(IROpcode::CallInd, handler, EmptyOperand, result);
  code.Emit(IROpcode::Label, done);
  passer.Release();
}

// Puts the first argument's code at the start of the call's. It must not give an address, or what
// others keep: the release of the last result, which comes next, may run the program. In a chain of
// calls this spares each one a copy of all that was made for those before.
void StartWithArgument(std::span<const SemRef> arguments, SemCode& code) {
  if (arguments.empty() || arguments[0]->GetType().Is(TypeKind::kByRef)) return;
  const IROperand operand = arguments[0]->GetOperand();
  if (operand.IsConstant() || !operand.GetSymbol()->IsBorrowed()) code.Append(arguments[0]);
}

// The temporary of the result, without what the last call left there. It is released before the
// other arguments are computed, which may only borrow objects.
SemRef NewResult(const FunctionInfo& function, std::span<const SemRef> arguments, SemCode& code) {
  StartWithArgument(arguments, code);
  if (function.GetType().Is(TypeKind::kNone)) return {};
  ScriptString name = function.GetScriptName();
  name.Append("Result");
  const SemRef result = NewTemporary(function.GetType(), name.CStr());
  EmitReleaseValue(result, code);
  return result;
}

IROperand OperandOf(const SemRef& result) {
  return result ? result->GetOperand() : EmptyOperand;
}

}  // namespace

SemRef EmitCall(const FunctionRef& function, const SemRef& arguments, SemCode& code) {
  if (!Check(function.IsValid(), "FunctionCalls")) return {};
  const std::span<const SemRef> values = Elements(arguments);
  const SemRef result = NewResult(*function, values, code);
  switch (function->callKind) {
    case CallKind::kDirect:
      EmitDirectCall(*function, values, OperandOf(result), code);
      break;
    case CallKind::kVirtual:
      EmitVirtualCall(*function, values, OperandOf(result), code);
      break;
    case CallKind::kEvent:
      EmitEventRaise(*function, values, OperandOf(result), code);
      break;
    case CallKind::kHost:
      EmitHostCall(*function, values, OperandOf(result), code);
      break;
  }
  return result;
}

SemRef EmitStaticCall(const FunctionRef& function, const SemRef& arguments, SemCode& code) {
  const bool isMethod = function && (function->callKind == CallKind::kDirect ||
                                     function->callKind == CallKind::kVirtual);
  if (!Check(isMethod, "FunctionCalls")) return {};
  const std::span<const SemRef> values = Elements(arguments);
  const SemRef result = NewResult(*function, values, code);
  EmitDirectCall(*function, values, OperandOf(result), code);
  return result;
}
