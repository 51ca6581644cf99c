// Objects and class tables of compiled programs; see script/base/program_layout.h. References may
// be nil or lead to an interface area.
#pragma once

#include "script/runtime/run_context.h"

// Null after a raised exception where there is no memory.
RuntimeClass* RuntimeNewClass(RuntimeClass* superclass, std::int32_t methodCount,
                              std::int32_t interfaceCount);
RuntimeMethod* RuntimeNewVtable(std::int32_t slotCount);
RuntimeObject* RuntimeNewObject(RuntimeClass* runtimeClass);  // with one reference

// What a reference designates, which isn't nil.
RuntimeObject* ObjectBehind(RuntimeObject* reference);

void RuntimeLockObject(RuntimeObject* reference);
void RuntimeUnlockObject(RuntimeObject* reference);
// Ends the object if its last reference has just been taken away.
void ObjectIsLetGo(RuntimeObject* object);
void RuntimeLockUnlockObjects(RuntimeObject* newReference, RuntimeObject* oldReference);

// Booleans are whole words for generated code.
std::int32_t RuntimeObjectIsa(RuntimeObject* reference, RuntimeClass* runtimeClass);
RuntimeObject* RuntimeCheckCast(RuntimeObject* reference, RuntimeClass* runtimeClass);

// At the end of a run: frees its class tables, and the objects that outlived their destruction.
void FreeRuntimeClasses();

// How many objects ended runs had left, in this process: those that held each other, and what
// destructors left in variables that had been released before.
std::int32_t CountAbandonedObjects();
