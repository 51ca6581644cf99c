// The members of the context object: scripts call its public methods and properties as if they were
// functions of their own.
#pragma once

#include "glue/host_objects.h"
#include "glue/registration.h"
#include "script/ir/declarations.h"

class ContextMembers {
 public:
  // `declaration` is in the script's own syntax: "Sub Log(msg As String)", "Count As Integer".
  void AddMethod(HostFunction function, const char* declaration);
  // Getter or setter may be null; both take `parameter` behind the object.
  void AddProperty(HostFunction getter, HostFunction setter, std::uint32_t parameter,
                   const char* declaration);
  // The public members of the object's class.
  void Import(const HostObject* context);

  // Declares the members to a compilation, bound to the object. Those whose types a script can't
  // hand over are left out.
  void Declare(const HostObject* context, ModuleInfo& module) const;

 private:
  struct Method {
    HostFunction function;
    ScriptString declaration;
  };
  struct Property {
    HostFunction getter;
    HostFunction setter;
    std::uint32_t parameter;
    ScriptString declaration;
  };

  SimpleVector<Method> mMethods;
  SimpleVector<Property> mProperties;
};
