// Finds the member that a call means, and calls it.

#include "host/crossing.h"
#include "host/runtime.h"

namespace host {
namespace {

// The method whose parameters take the arguments with the least conversion; of equals the first.
const Method* ChooseOverload(const std::vector<const Method*>& overloads, Arguments arguments) {
  const Method* best = nullptr;
  // Means nothing until `best` is set, hence the test of `best` before the comparison below.
  int leastMisfit = 0;
  for (const Method* method : overloads) {
    const std::vector<Parameter>& parameters = method->declaration.parameters;
    // Fewer arguments than parameters will do if the rest have defaults, which PushArguments fills
    // in later.
    if (arguments.size() > parameters.size() ||
        arguments.size() < method->declaration.RequiredParameters()) {
      continue;
    }
    // Adds up the misfits, where a negative one rules the method out: 0 and 2 make 2, but 0 and -1
    // make -1, which also ends the loop.
    int misfit = 0;
    for (std::size_t i = 0; i < arguments.size() && misfit >= 0; ++i) {
      int one = Misfit(arguments[i], parameters[i].type);
      misfit = one < 0 ? -1 : misfit + one;
    }
    // Strictly less, so an equal later method doesn't replace an earlier one: of the totals 1, 0,
    // 0 the second wins. MethodsNamed relies on this to let a class go before its ancestors.
    if (misfit >= 0 && (!best || misfit < leastMisfit)) {
      best = method;
      leastMisfit = misfit;
    }
  }
  return best;
}

// Throws UsageError if nothing fits. The text tells an unknown name from a known one with the
// wrong arguments, and for the latter lists the candidates.
const Method& RequireOverload(const std::vector<const Method*>& overloads, std::string_view name,
                              Arguments arguments) {
  if (const Method* method = ChooseOverload(overloads, arguments)) return *method;
  std::string problem = "no " + std::string(name) + " takes these arguments; there is";
  for (const Method* method : overloads) problem += "\n  " + method->text;
  throw UsageError(overloads.empty() ? "there is no " + std::string(name) : problem);
}

// Pushes a word or words for each declared parameter, given or not, since the called function
// expects them all. The method must have come through ChooseOverload: that check on the number of
// arguments is what ensures a default where one is read here.
void PushArguments(Words& words, const Method& method, Arguments arguments) {
  const std::vector<Parameter>& parameters = method.declaration.parameters;
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    if (i < arguments.size()) {
      words.Push(arguments[i], parameters[i].type);
    } else {
      words.Push(*parameters[i].defaultValue, parameters[i].type);
    }
  }
}

// Those of the class itself come before those it inherits, and win if they fit as well.
const std::vector<const Method*>& MethodsNamed(HostClass& hostClass, std::string_view name) {
  // The list is built once per class and name, even if it ends up empty. It points into the
  // `methods` vectors of the class and its ancestors, so AddMembers clears it before those grow.
  const auto known = hostClass.methodsByName.find(name);
  if (known != hostClass.methodsByName.end()) return known->second;
  std::vector<const Method*>& found = hostClass.methodsByName[std::string(name)];
  for (const HostClass* owner = &hostClass; owner; owner = owner->super) {
    for (const Method& method : owner->methods) {
      if (SameName(method.declaration.name, name)) found.push_back(&method);
    }
  }
  return found;
}

// The nearest class that has the name wins, so a property hides an inherited one of the same name.
// Unlike in MethodsNamed, a failed search isn't remembered.
const Property& RequireProperty(HostClass& hostClass, std::string_view name) {
  const auto known = hostClass.propertiesByName.find(name);
  if (known != hostClass.propertiesByName.end()) return *known->second;
  for (const HostClass* owner = &hostClass; owner; owner = owner->super) {
    for (const Property& property : owner->properties) {
      if (!SameName(property.name, name)) continue;
      hostClass.propertiesByName.emplace(name, &property);
      return property;
    }
  }
  throw UsageError(hostClass.name + " has no property " + std::string(name));
}

}  // namespace

// Searches all global functions at each call. No instance is pushed, as they take none.
Value CallFunction(std::string_view name, Arguments arguments) {
  std::vector<const Method*> overloads;
  for (const Method& function : Current().functions) {
    if (SameName(function.declaration.name, name)) overloads.push_back(&function);
  }
  const Method& function = RequireOverload(overloads, name, arguments);
  Words words;
  PushArguments(words, function, arguments);
  return words.Call(function.function, function.declaration.result);
}

Value CallMethod(HostClass& hostClass, HostObject* instance, std::string_view name,
                 Arguments arguments) {
  const Method& method = RequireOverload(MethodsNamed(hostClass, name), name, arguments);
  Words words;
  // The instance goes before the declared parameters, the order in which plug-in methods take
  // them.
  words.Push(instance);
  PushArguments(words, method, arguments);
  return words.Call(method.function, method.declaration.result);
}

void AssignToMethod(HostClass& hostClass, HostObject* instance, std::string_view name,
                    Arguments arguments, const Value& value) {
  // A copy, because the erasing below would otherwise remove methods from the remembered list that
  // CallMethod uses too.
  std::vector<const Method*> assignable = MethodsNamed(hostClass, name);
  std::erase_if(assignable, [&](const Method* method) {
    return !method->assignmentSetter || Misfit(value, method->declaration.result) < 0;
  });
  const Method& method = RequireOverload(assignable, name, arguments);
  Words words;
  words.Push(instance);
  PushArguments(words, method, arguments);
  // The assigned value comes last and is passed as the type that the method returns, which is why
  // methods whose result type can't take it were dropped above.
  words.Push(value, method.declaration.result);
  words.Call(method.assignmentSetter, Type());
}

Value GetProperty(HostClass& hostClass, HostObject* instance, std::string_view name) {
  const Property& property = RequireProperty(hostClass, name);
  if (!property.getter) throw UsageError(property.name + " can't be read");
  Words words;
  words.Push(instance);
  // The second word is the field's offset if the host accesses the field itself, and 0 if both
  // accessors are the plug-in's own.
  words.Push(property.parameter);
  return words.Call(property.getter, property.type);
}

void SetProperty(HostClass& hostClass, HostObject* instance, std::string_view name,
                 const Value& value) {
  const Property& property = RequireProperty(hostClass, name);
  if (!property.setter) throw UsageError(property.name + " is read-only");
  // Checked before anything is pushed, so a value of the wrong type never reaches the setter.
  if (Misfit(value, property.type) < 0) {
    throw UsageError(property.name + " takes a value of type " + property.typeName);
  }
  Words words;
  words.Push(instance);
  words.Push(property.parameter);
  words.Push(value, property.type);
  words.Call(property.setter, Type());
}

// Constructors are the methods named like the class, and only its own count, not inherited ones.
// Without arguments, a class whose constructors all want some still gets an instance through
// NewInstance; with arguments that fit none, it is an error.
Object NewObject(HostClass& hostClass, Arguments arguments) {
  std::vector<const Method*> constructors;
  for (const Method& method : hostClass.methods) {
    if (SameName(method.declaration.name, hostClass.name)) constructors.push_back(&method);
  }
  const Method* constructor = ChooseOverload(constructors, arguments);
  if (!constructor && arguments.empty()) {
    // The instance gets its owner before a kept exception is thrown, so that it isn't lost on the
    // way out.
    Object object = Object::Adopt(NewInstance(hostClass));
    ThrowKeptException();
    return object;
  }
  // Sure to throw, since ChooseOverload has just found nothing for the same list; it is called for
  // its error text.
  if (!constructor) RequireOverload(constructors, hostClass.name, arguments);
  Object object = Object::Adopt(NewRawInstance(hostClass));
  Words words;
  words.Push(object.Get());
  PushArguments(words, *constructor, arguments);
  words.Call(constructor->function, Type());
  return object;
}

}  // namespace host
