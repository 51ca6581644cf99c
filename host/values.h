// What a script's variables hold, for C++ callers. All of it belongs to the one Host that is alive
// and must be gone before it.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "glue/host_objects.h"

namespace host {

class Value;

// A counted host string; copies share the text. The empty string may be nil inside, as in scripts.
class String {
 public:
  String() = default;
  explicit String(std::string_view text);
  // Takes over one reference.
  static String Adopt(HostString* string);
  // Adds a reference of its own.
  static String Share(HostString* string);
  String(const String& other);
  String(String&& other) noexcept : mString(std::exchange(other.mString, nullptr)) {}
  String& operator=(String other) noexcept {
    std::swap(mString, other.mString);
    return *this;
  }
  ~String();

  // Valid as long as a handle on this string exists.
  std::string_view Text() const;
  HostString* Get() const { return mString; }
  // Hands this handle's reference to the caller.
  HostString* Release() { return std::exchange(mString, nullptr); }

 private:
  HostString* mString = nullptr;
};

// A reference to an object, as a variable of a class's type: nil may have a class, too. What it is
// asked to do goes by name, regardless of case, as in a script:
//
//   Object match = regEx.Call("Search", "some text").AsObject();
//   if (!match.IsNil()) Print(match.Call("SubExpressionString", 0).AsString());
//
// Every call throws RaisedException if the script would see an exception, and UsageError if the
// script wouldn't compile.
class Object {
 public:
  Object() = default;
  static Object Adopt(HostObject* object, HostClass* declaredClass = nullptr);
  static Object Share(HostObject* object, HostClass* declaredClass = nullptr);
  Object(const Object& other);
  Object(Object&& other) noexcept
      : mObject(std::exchange(other.mObject, nullptr)), mClass(other.mClass) {}
  Object& operator=(Object other) noexcept {
    std::swap(mObject, other.mObject);
    std::swap(mClass, other.mClass);
    return *this;
  }
  ~Object();

  bool IsNil() const { return !mObject; }
  bool IsA(std::string_view className) const;  // of that class or one derived from it; not nil
  std::string ClassName() const;               // empty for a nil of no class

  // object.Method(arguments). On a nil that has a class, the plug-in decides what happens.
  template <class... Arguments>
  Value Call(std::string_view method, Arguments&&... arguments) const;
  // object.Method(arguments) = value, with the value as the last argument here.
  template <class... Arguments>
  void Assign(std::string_view method, Arguments&&... argumentsAndValue) const;
  Value Get(std::string_view property) const;
  void Set(std::string_view property, const Value& value) const;

  // The handler gets the event's parameters; its result is the event's. An exception that it throws
  // reaches the caller of the plug-in's function that raised the event. It replaces the handler
  // that the event has, and must not hold the object itself, which would never go away then.
  using Handler = std::function<Value(const std::vector<Value>& arguments)>;
  void On(std::string_view event, Handler handler) const;

  // The bytes of a MemoryBlock, or the packed bitmap of a Picture. Valid while the object exists.
  std::span<std::uint8_t> Bytes() const;

  HostObject* Get() const { return mObject; }
  HostObject* Release() { return std::exchange(mObject, nullptr); }
  HostClass* Class() const;  // its own, or the declared one of a nil

 private:
  Value CallWith(std::string_view method, std::span<const Value> arguments) const;
  void AssignWith(std::string_view method, std::span<const Value> argumentsAndValue) const;

  HostObject* mObject = nullptr;
  HostClass* mClass = nullptr;
};

using StringArray = std::vector<std::string>;

// Whatever can be an argument or a result.
class Value {
 public:
  Value() = default;  // nil, and the result of a method without one
  Value(std::nullptr_t) {}
  Value(bool value) : mValue(value) {}
  Value(std::int32_t value) : mValue(value) {}
  Value(double value) : mValue(value) {}
  Value(const char* text) : mValue(String(text)) {}
  Value(std::string_view text) : mValue(String(text)) {}
  Value(const std::string& text) : mValue(String(text)) {}
  Value(String string) : mValue(std::move(string)) {}
  Value(Object object) : mValue(std::move(object)) {}
  Value(const StringArray& elements);
  template <class Other>
  Value(Other*) = delete;  // would become a bool

  // Each throws UsageError for a value of another kind, except that an Integer counts as a Double.
  bool AsBoolean() const;
  std::int32_t AsInteger() const;
  double AsDouble() const;
  std::string AsString() const;
  String AsSharedString() const;  // without copying the text
  Object AsObject() const&;
  Object AsObject() &&;

  bool IsNil() const;  // no value, or an object reference that is nil

 private:
  friend struct ValueAccess;
  std::variant<std::monostate, bool, std::int32_t, double, String, Object,
               std::shared_ptr<HostArray>>
      mValue;
};

template <class... Arguments>
std::array<Value, sizeof...(Arguments)> ToValues(Arguments&&... arguments) {
  return {Value(std::forward<Arguments>(arguments))...};
}

template <class... Arguments>
Value Object::Call(std::string_view method, Arguments&&... arguments) const {
  return CallWith(method, ToValues(std::forward<Arguments>(arguments)...));
}

template <class... Arguments>
void Object::Assign(std::string_view method, Arguments&&... argumentsAndValue) const {
  AssignWith(method, ToValues(std::forward<Arguments>(argumentsAndValue)...));
}

}  // namespace host
