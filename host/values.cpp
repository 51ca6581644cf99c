#include "host/values.h"

#include <limits>

#include "host/runtime.h"

namespace host {
namespace {

// A method on a variable of no class can't be looked up, so the host itself must say what's wrong.
HostClass& RequireClassOf(const Object& object) {
  if (!object.Class()) Throw("NilObjectException", "");
  return *object.Class();
}

[[noreturn]] void WrongKind(const char* wanted) {
  throw UsageError(std::string("the value is not ") + wanted);
}

}  // namespace

String::String(std::string_view text) {
  if (text.size() > std::numeric_limits<std::int32_t>::max()) throw std::bad_alloc();
  mString = NewString(text.data(), static_cast<std::int32_t>(text.size()));
  if (!mString) throw std::bad_alloc();
}

String String::Adopt(HostString* string) {
  String result;
  result.mString = string;
  return result;
}

String String::Share(HostString* string) {
  LockString(string);
  return Adopt(string);
}

String::String(const String& other) : mString(other.mString) {
  LockString(mString);
}

String::~String() {
  UnlockString(mString);
}

std::string_view String::Text() const {
  return {HostStringText(mString), static_cast<std::size_t>(HostStringLength(mString))};
}

Object Object::Adopt(HostObject* object, HostClass* declaredClass) {
  Object result;
  result.mObject = object;
  result.mClass = declaredClass;
  return result;
}

Object Object::Share(HostObject* object, HostClass* declaredClass) {
  LockObject(object);
  return Adopt(object, declaredClass);
}

Object::Object(const Object& other) : mObject(other.mObject), mClass(other.mClass) {
  LockObject(mObject);
}

Object::~Object() {
  UnlockObject(mObject);
}

HostClass* Object::Class() const {
  return mObject ? mObject->hostClass : mClass;
}

bool Object::IsA(std::string_view className) const {
  return mObject && DistanceTo(mObject->hostClass, &RequireClass(className)) >= 0;
}

std::string Object::ClassName() const {
  return Class() ? Class()->name : std::string();
}

Value Object::CallWith(std::string_view method, std::span<const Value> arguments) const {
  return CallMethod(RequireClassOf(*this), mObject, method, arguments);
}

void Object::AssignWith(std::string_view method, std::span<const Value> argumentsAndValue) const {
  if (argumentsAndValue.empty()) throw UsageError("nothing to assign");
  AssignToMethod(RequireClassOf(*this), mObject, method,
                 argumentsAndValue.first(argumentsAndValue.size() - 1), argumentsAndValue.back());
}

Value Object::Get(std::string_view property) const {
  return GetProperty(RequireClassOf(*this), mObject, property);
}

void Object::Set(std::string_view property, const Value& value) const {
  SetProperty(RequireClassOf(*this), mObject, property, value);
}

void Object::On(std::string_view event, Handler handler) const {
  if (!mObject) Throw("NilObjectException", "");
  SetHandler(mObject, event, std::move(handler));
}

std::span<std::uint8_t> Object::Bytes() const {
  if (!mObject) Throw("NilObjectException", "");
  return BytesOf(mObject);
}

Value::Value(const StringArray& elements) {
  auto array = std::make_shared<HostArray>();
  for (const std::string& element : elements) array->elements.emplace_back(element);
  mValue = std::move(array);
}

bool Value::IsNil() const {
  const Object* object = std::get_if<Object>(&mValue);
  return object ? object->IsNil() : std::holds_alternative<std::monostate>(mValue);
}

bool Value::AsBoolean() const {
  if (const bool* boolean = std::get_if<bool>(&mValue)) return *boolean;
  WrongKind("a Boolean");
}

std::int32_t Value::AsInteger() const {
  if (const std::int32_t* integer = std::get_if<std::int32_t>(&mValue)) return *integer;
  WrongKind("an Integer");
}

double Value::AsDouble() const {
  if (const double* number = std::get_if<double>(&mValue)) return *number;
  if (const std::int32_t* integer = std::get_if<std::int32_t>(&mValue)) return *integer;
  WrongKind("a number");
}

String Value::AsSharedString() const {
  if (const String* string = std::get_if<String>(&mValue)) return *string;
  WrongKind("a String");
}

std::string Value::AsString() const {
  return std::string(AsSharedString().Text());
}

Object Value::AsObject() const& {
  return Value(*this).AsObject();
}

Object Value::AsObject() && {
  if (Object* object = std::get_if<Object>(&mValue)) return std::move(*object);
  if (IsNil()) return Object();
  WrongKind("an object");
}

}  // namespace host
