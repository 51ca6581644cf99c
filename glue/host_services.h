// What plug-ins can ask of the host. Each function calls the host's service of the same name. If
// the host doesn't have it, nothing happens and the result is 0, false or nil; it is looked up
// again at the next call.
//
// "New" results carry one reference, which the caller releases or hands on to the host.
#pragma once

#include <cstdint>

#include "glue/host_objects.h"
#include "glue/registration.h"

// Registration. The records must stay valid and in place while the plug-in is loaded.
void PluginRegisterClass(PluginClassRecord* record);
// Adds the record's properties and methods to the host's own class of that name.
void PluginRegisterClassExtension(PluginClassRecord* record);
// Registers a global function.
void PluginRegisterMethod(PluginMethodRecord* record);

// The host itself.
double KeskGetKSVersion();
bool KeskinRuntime();  // true in a built program, false at design time
void KeskYieldToKS();  // lets the host process pending events
std::uint32_t KeskGetStackLimit();
void KeskGetStackLimit(std::uint32_t limit);  // hands the service a limit instead
void KeskInitStackChecker(std::uint32_t word);
// Writes to the log that developers read; hosts without one drop the text.
void KeskDebugOutput(const char* text);

// Strings.
// A new string of `length` bytes: a copy of `text`, or zeros to be filled in place if it is null.
HostString* KeskBuildString(const char* text, std::int32_t length);
void KeskLockString(HostString* string);
void KeskUnlockString(HostString* string);
const char* StringGetCString(HostString* string);

// Objects.
// A new instance of a class of the host or of a plug-in.
HostObject* PluginNewInstance(const char* className);
void KeskLockObject(HostObject* object);
void KeskUnlockObject(HostObject* object);
// Raises the exception in the script as soon as the plug-in's function returns, and takes over the
// caller's reference to it.
void RuntimeRaiseException(HostObject* exception);
// Raises a new instance of the class: RaiseHostException("OutOfBoundsException").
void RaiseHostException(const char* className);
// The same with a text for the script's Message, if the class is RuntimeException or derived.
void RaiseHostException(const char* className, const char* message);

// The function with which the script handles the event on this instance, or null. It takes the
// instance, then the parameters that the event declares; a string or object result is new.
HostFunction GetEventInstance(HostObject* instance, const PluginEventRecord* event);

// Folder items, memory blocks, pictures, arrays.
HostString* KeskpathFromFolderItem(HostObject* folderItem);  // the item keeps the reference
HostObject* newMemoryBlock(std::int32_t size);
std::uint8_t* memoryBlockGetPtr(HostObject* memoryBlock);
std::int32_t memoryBlockGetSize(HostObject* memoryBlock);
// A new picture of a packed bitmap in a malloc'ed block, which it takes over if `takeOver` is 1.
HostObject* KeskBuildPictureFromDIB(void* bitmap, std::uint32_t takeOver);
void lockPictureDescription(HostObject* picture, PictureDescription* description);
void unlockPictureDescription(HostObject* picture);
std::int32_t RuntimeUBound(HostArray* array);  // the last index; -1 for an empty array
// A new reference to an element; nil elements are null.
HostString* RuntimeDirectReadStringArray(HostArray* array, std::int32_t index);

// The members of a class (HostObject::hostClass), by index from 0. Declarations are new.
std::int32_t KeskCountClassMethods(HostClass* hostClass);
bool KeskGetClassMethod(HostClass* hostClass, std::int32_t index, HostFunction* function,
                        HostString** declaration);
std::int32_t KeskCountClassProperties(HostClass* hostClass);
// Getter and setter may be null; `parameter` is what they take as their second argument.
bool KeskGetClassProperty(HostClass* hostClass, std::int32_t index, HostFunction* getter,
                          HostFunction* setter, std::uint32_t* parameter, HostString** declaration);
