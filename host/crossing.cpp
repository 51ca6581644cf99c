#include "host/crossing.h"

#include <bit>
#include <cmath>
#include <utility>

namespace host {
namespace {

template <class Kind>
const Kind* ContentAs(const Value& value) {
  return std::get_if<Kind>(&ValueAccess::Content(value));
}

std::int32_t ToInteger(const Value& value) {
  if (const bool* boolean = ContentAs<bool>(value)) return *boolean;
  if (const std::int32_t* integer = ContentAs<std::int32_t>(value)) return *integer;
  double number = value.AsDouble();
  if (!(std::abs(number) < 2147483648.0)) throw UsageError("number too large for an Integer");
  return static_cast<std::int32_t>(number);
}

// Scripts don't tell an empty string from nil.
HostString* ToString(const Value& value) {
  const String* string = ContentAs<String>(value);
  return string && !string->Text().empty() ? string->Get() : nullptr;
}

HostObject* ToObject(const Value& value) {
  const Object* object = ContentAs<Object>(value);
  return object ? object->Get() : nullptr;
}

bool CheckedBoolean(std::uint32_t word) {
  if (word > 1) {
    throw UsageError("the plug-in returned " + std::to_string(word) +
                     " as a Boolean: it must be a whole word, 0 or 1");
  }
  return word != 0;
}

}  // namespace

void Words::Push(std::uint32_t word) {
  if (mCount == kLimit) throw UsageError("too many arguments");
  mWords[mCount++] = word;
}

void Words::Push(const Value& value, const Type& type) {
  if (type.isArray) {
    auto* array = ContentAs<std::shared_ptr<HostArray>>(value);
    return Push(array ? array->get() : nullptr);
  }
  switch (type.kind) {
    case Kind::kBoolean:
    case Kind::kInteger:
    case Kind::kColor:
      return Push(static_cast<std::uint32_t>(ToInteger(value)));
    case Kind::kSingle:
      return Push(std::bit_cast<std::uint32_t>(static_cast<float>(value.AsDouble())));
    case Kind::kDouble: {
      auto bits = std::bit_cast<std::uint64_t>(value.AsDouble());
      Push(static_cast<std::uint32_t>(bits));
      return Push(static_cast<std::uint32_t>(bits >> 32));
    }
    case Kind::kString:
      return Push(ToString(value));
    case Kind::kObject:
      return Push(ToObject(value));
    case Kind::kNone:
      break;
  }
  throw UsageError("a value of no type");
}

void Words::Push(const Literal& literal, const Type& type) {
  std::visit([this](const auto& value) { mKept.emplace_back(value); }, literal);
  Push(mKept.back(), type);
}

template <class Result>
Result Words::CallFor(HostFunction function) const {
  return [&]<std::size_t... Index>(std::index_sequence<Index...>) {
    using Function = Result(std::remove_cvref_t<decltype(mWords[Index])>...);
    return reinterpret_cast<Function*>(function)(mWords[Index]...);
  }
  (std::make_index_sequence<kLimit>());
}

Value Words::Call(HostFunction function, const Type& resultType) const {
  if (resultType.isArray) throw UsageError("can't take an array as a result");
  switch (resultType.kind) {
    case Kind::kSingle: {
      double result = CallFor<float>(function);
      ThrowKeptException();
      return result;
    }
    case Kind::kDouble: {
      double result = CallFor<double>(function);
      ThrowKeptException();
      return result;
    }
    case Kind::kString: {
      Value result = String::Adopt(CallFor<HostString*>(function));
      ThrowKeptException();
      return result;
    }
    case Kind::kObject: {
      HostObject* object = CallFor<HostObject*>(function);
      HostClass* declaredClass = object ? nullptr : FindClass(resultType.className);
      Value result = Object::Adopt(object, declaredClass);
      ThrowKeptException();
      return result;
    }
    default: {
      std::uint32_t word = CallFor<std::uint32_t>(function);
      ThrowKeptException();
      if (resultType.kind == Kind::kNone) return {};
      if (resultType.kind == Kind::kBoolean) return CheckedBoolean(word);
      return static_cast<std::int32_t>(word);
    }
  }
}

int Misfit(const Value& value, const Type& type) {
  constexpr int kNever = -1;
  constexpr int kAnyObject = 100;  // worse than any ancestor
  if (value.IsNil() && !ContentAs<Object>(value)) {
    return type.kind == Kind::kObject || type.kind == Kind::kString || type.isArray ? 1 : kNever;
  }
  if (type.isArray || ContentAs<std::shared_ptr<HostArray>>(value)) {
    bool fits =
        type.isArray && type.kind == Kind::kString && ContentAs<std::shared_ptr<HostArray>>(value);
    return fits ? 0 : kNever;
  }
  switch (type.kind) {
    case Kind::kBoolean:
      return ContentAs<bool>(value) ? 0 : ContentAs<std::int32_t>(value) ? 4 : kNever;
    case Kind::kInteger:
    case Kind::kColor:
      return ContentAs<std::int32_t>(value) ? 0 : ContentAs<double>(value) ? 3 : kNever;
    case Kind::kSingle:
    case Kind::kDouble:
      if (ContentAs<double>(value)) return type.kind == Kind::kDouble ? 0 : 1;
      return ContentAs<std::int32_t>(value) ? 2 : kNever;
    case Kind::kString:
      return ContentAs<String>(value) ? 0 : kNever;
    case Kind::kObject: {
      const Object* object = ContentAs<Object>(value);
      if (!object) return kNever;
      if (type.className.empty()) return kAnyObject;
      if (!object->Class()) return 1;
      return DistanceTo(object->Class(), FindClass(type.className));
    }
    case Kind::kNone:
      break;
  }
  return kNever;
}

Value TakeParameter(const std::uint32_t*& word, const Type& type) {
  if (type.isArray) throw UsageError("can't take an array from a plug-in");
  std::uint32_t first = *word++;
  switch (type.kind) {
    case Kind::kBoolean:
      return CheckedBoolean(first);
    case Kind::kSingle:
      return double{std::bit_cast<float>(first)};
    case Kind::kDouble: {
      std::uint64_t second = *word++;
      return std::bit_cast<double>(second << 32 | first);
    }
    case Kind::kString:
      return String::Share(reinterpret_cast<HostString*>(first));
    case Kind::kObject:
      return Object::Share(reinterpret_cast<HostObject*>(first));
    default:
      return static_cast<std::int32_t>(first);
  }
}

std::uint32_t ResultWord(const Value& value, const Type& type) {
  if (type.kind == Kind::kNone) return 0;
  if (Misfit(value, type) < 0) throw UsageError("a handler's result is of the wrong type");
  switch (type.kind) {
    case Kind::kString:
      return reinterpret_cast<std::uintptr_t>(value.AsSharedString().Release());
    case Kind::kObject:
      return reinterpret_cast<std::uintptr_t>(value.AsObject().Release());
    default:
      return static_cast<std::uint32_t>(ToInteger(value));
  }
}

}  // namespace host
