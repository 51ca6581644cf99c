// The making of class tables at run time; see RuntimeClass.
#include "script/base/check.h"
#include "script/base/program_layout.h"
#include "script/ir/link_names.h"
#include "script/translate/class_functions.h"
#include "script/translate/emitters.h"

namespace {

// address + offset := the address of the function
void EmitFunctionAddress(const ScriptString& linkName, const IROperand& offset,
                         const IROperand& address, const IROperand& scratch, SemCode& code) {
  code.Emit(IROpcode::FuncAddr, NameOperand(linkName), EmptyOperand, scratch);
  code.Emit(IROpcode::PokeI, scratch, offset, address);
}

// A new table with its name. It keeps the only reference to that.
void EmitNewTable(const ClassInfo& classInfo, const IROperand& table, SemCode& code) {
  // The class's type names its superclass. Asking for that table first makes it if need be, and so
  // on up the chain; a class without a superclass passes 0.
  const ScriptString superclass = classInfo.GetType().GetClassName();
  const SemRef superclassTable =
      superclass.IsEmpty() ? SemRef() : CallClassLookup(superclass, code);
  code.CallRoutine(
      RuntimeRoutine::RuntimeNewClass,
      {superclassTable ? superclassTable->GetOperand() : OperandZero,
       IntegerOperand(classInfo.slotCount), IntegerOperand(classInfo.GetInterfaceNames().Count())},
      table);

  const ScriptString& className = classInfo.GetName();
  // The temporary is borrowed, so the function's clean-up leaves the string alone and the
  // reference passes to the table.
  const IROperand name =
      NewTemporary(TypeKind::kString, "name", Ownership::kBorrowed)->GetOperand();
  code.CallRoutine(RuntimeRoutine::RuntimeBuildString,
                   {IROperand::FromConstant(ConstValue(className), TypeKind::kString),
                    IntegerOperand(className.Length())},
                   name);
  code.Emit(IROpcode::PokeS, name, Offset(offsetof(RuntimeClass, name)), table);
}

void EmitMethodTable(const ClassInfo& classInfo, const IROperand& table, const IROperand& scratch,
                     SemCode& code) {
  for (const FunctionRef& method : classInfo.GetMethods()) {
    if (method->callKind != CallKind::kVirtual) continue;
    // The methods follow directly after the RuntimeClass head: with 8 bytes to a method, slot 2
    // lies 16 bytes past it. EmitVirtualCall reads from the same place, as an object's methods
    // pointer points past the head.
    const std::size_t place = sizeof(RuntimeClass) + method->slot * sizeof(RuntimeMethod);
    EmitFunctionAddress(method->GetName(), Offset(place), table, scratch, code);
  }
}

ScriptString InterfaceLookupName(const ClassInfo& classInfo, const ClassInfo& interface) {
  return MangleMemberName(MangleInterfaceMember(classInfo.GetName(), interface.GetName()),
                          "__Lookup");
}

// What the table of a class has beyond that of an interface.
void EmitClassParts(const ClassInfo& classInfo, const IROperand& table, SemCode& code) {
  const IROperand scratch = NewAddress("funcptr");
  const ScriptString& name = classInfo.GetName();
  code.Emit(IROpcode::PokeI, IntegerOperand(kObjectHeadSize + classInfo.dataSize),
            Offset(offsetof(RuntimeClass, instanceSize)), table);
  // needsInit and needsExit are set while __Init and __Exit are generated, so both must be
  // generated before this table. TranslateEndClass keeps that order in its list. A function that
  // isn't needed leaves its place in the table unwritten.
  if (classInfo.needsInit) {
    EmitFunctionAddress(MangleMemberName(name, "__Init"), Offset(offsetof(RuntimeClass, init)),
                        table, scratch, code);
  }
  if (classInfo.needsExit) {
    EmitFunctionAddress(MangleMemberName(name, "__Exit"), Offset(offsetof(RuntimeClass, exit)),
                        table, scratch, code);
  }
  EmitMethodTable(classInfo, table, scratch, code);
  code.Emit(IROpcode::PokeI, IntegerOperand(classInfo.eventCount),
            Offset(offsetof(RuntimeClass, eventCount)), table);

  // Entries lie in the order of the interface names, the order by which EmitInterfaceAreas reads
  // them: the third starts at 2 * sizeof(RuntimeInterfaceEntry). The start is read anew each time
  // because AddI overwrites it. An interface named twice has two entries, both filled by the one
  // function that TranslateEndClass generates for it.
  const IROperand entry = NewAddress("itblEntryPtr");
  std::size_t entryOffset = 0;
  for (const ScriptString& interfaceName : classInfo.GetInterfaceNames()) {
    const ClassRef interface = CurrentContext->programModule->FindClass(interfaceName.View());
    if (!interface) continue;  // already reported
    code.Emit(IROpcode::PeekI, table, Offset(offsetof(RuntimeClass, interfaces)), entry);
    code.Emit(IROpcode::AddI, entry, Offset(entryOffset), entry);
    code.Emit(IROpcode::PutP, entry);
    code.Emit(IROpcode::Call, NameOperand(InterfaceLookupName(classInfo, *interface)));
    entryOffset += sizeof(RuntimeInterfaceEntry);
  }
}

}  // namespace

// The table is remembered, in a global variable, only when all of it is there.
//
//   remembered not 0: DONE
//   a new table; its name; size, functions, methods and interfaces of a class
//   remembered := table
//   Label DONE; result := remembered
SemRef GenerateClassLookup(const ClassInfo& classInfo) {
  const SmartRef<Symbol> variable = CurrentContext->scopes[0]->Declare(
      MangleMemberName(classInfo.GetName(), "__ctbl"), TypeKind::kClassReference);
  const IROperand remembered(variable, variable->GetType());

  ClassFunction function(MangleMemberName(classInfo.GetName(), "__Lookup"), {},
                         TypeKind::kClassReference);
  SemCode& code = function.GetCode();
  const IROperand done = NewLabel();
  code.Emit(IROpcode::IfNEi, remembered, OperandZero, done);
  const IROperand table = NewAddress("table");
  EmitNewTable(classInfo, table, code);
  if (!classInfo.isInterface) EmitClassParts(classInfo, table, code);
  // A failure before this store leaves 0 behind, and the next call starts again with a new table.
  // Until then nothing called from here may ask for this class's own table, or the function would
  // call itself without end; the lookups above concern only the superclass and the interfaces.
  code.Emit(IROpcode::Store, table, EmptyOperand, remembered);
  code.Emit(IROpcode::Label, done);
  // Both paths read the variable, so a first call and a later one give the same table.
  code.Emit(IROpcode::Store, remembered, EmptyOperand, function.GetResult());
  return function.Finish();
}

// Fills the entry whose address it is given; see RuntimeInterfaceEntry. A class has its own
// function for the interfaces that it inherits, too, so that its overriding methods answer.
SemRef GenerateInterfaceLookup(const ClassInfo& classInfo, const ClassInfo& interface) {
  const ScriptString& name = interface.GetName();
  const SmartRef<VariableInfo> area =
      classInfo.FindField(MangleMemberName(name, "__altBase").View());
  // This check stands before the ClassFunction, whose constructor opens a scope. The check further
  // down comes after it and so has to return through Finish, which closes the scope again.
  if (!Check(area.IsValid(), "Classes")) return {};

  ClassFunction function(InterfaceLookupName(classInfo, interface), {TypeKind::kByRef});
  SemCode& code = function.GetCode();
  const IROperand entry = function.GetParameter(0)->GetOperand();
  // All methods are counted, also those that aren't virtual and are skipped below, whose places
  // stay as RuntimeNewVtable left them.
  const IROperand methodCount = IntegerOperand(interface.GetMethods().Count());

  const SemRef interfaceTable = CallClassLookup(name, code);
  if (!Check(interfaceTable.IsValid(), "Classes")) return function.Finish();
  code.Emit(IROpcode::PokeI, interfaceTable->GetOperand(),
            Offset(offsetof(RuntimeInterfaceEntry, interfaceClass)), entry);
  code.Emit(IROpcode::PokeI, methodCount, Offset(offsetof(RuntimeInterfaceEntry, methodCount)),
            entry);
  // Field offsets count from the end of the object's head, but the entry wants the distance from
  // the object's start: an area at 24 is stored as kObjectHeadSize + 24.
  code.Emit(IROpcode::PokeI, IntegerOperand(kObjectHeadSize + area->offset),
            Offset(offsetof(RuntimeInterfaceEntry, areaOffset)), entry);

  const IROperand methods = NewAddress("vtable");
  code.CallRoutine(RuntimeRoutine::RuntimeNewVtable, {methodCount}, methods);
  code.Emit(IROpcode::PokeI, methods, Offset(offsetof(RuntimeInterfaceEntry, methods)), entry);
  const IROperand scratch = NewAddress("funcptr");
  for (const FunctionRef& method : interface.GetMethods()) {
    if (method->callKind != CallKind::kVirtual) continue;
    const FunctionRef answer = MatchInterfaceMethod(*method, classInfo);
    if (!answer) continue;  // already reported
    // This table has no head, unlike that of a class, so slot 0 lies at offset 0.
    EmitFunctionAddress(answer->GetName(), Offset(method->slot * sizeof(RuntimeMethod)), methods,
                        scratch, code);
  }
  return function.Finish();
}

// Parameter kinds must match in any case. A candidate that also names the same classes wins at
// once, wherever it stands; failing that, the first with matching kinds is taken. If A matches
// only in kinds and B in both, B answers, but A does when it is alone.
FunctionRef MatchInterfaceMethod(const FunctionInfo& method, const ClassInfo& classInfo) {
  FunctionRef found;
  for (const FunctionRef& candidate : classInfo.FindMethods(method.GetScriptName().View())) {
    if (!ParameterKindsMatch(method, *candidate, true, *CurrentContext->programModule)) continue;
    if (NameSameClasses(method, *candidate)) return candidate;
    if (!found) found = candidate;
  }
  return found;
}
