// Event handlers. A plug-in raises an event by calling a plain function that it got for it, with
// the object first and then the event's parameters. That function must know which event it stands
// for, so there is one for each event, ready-made.

#include <array>
#include <map>
#include <utility>

#include "host/crossing.h"
#include "host/object_head.h"
#include "host/runtime.h"

namespace host {

struct Handlers {
  std::map<std::uint32_t, Object::Handler> byEventWord;
};

namespace {

constexpr std::uint32_t kMostEvents = 64;

template <class Result>
Result Dispatch(std::uint32_t eventWord, HostObject* object, const std::uint32_t* words) {
  Result result = 0;
  Guarded([&] {
    const Declaration& event = Current().events[eventWord - 1];
    std::vector<Value> arguments;
    for (const Parameter& parameter : event.parameters) {
      arguments.push_back(TakeParameter(words, parameter.type));
    }
    // The handler may replace itself while it runs.
    Object::Handler handler = HeadOf(object).handlers->byEventWord.at(eventWord);
    Value value = handler(arguments);
    if constexpr (std::is_floating_point_v<Result>) {
      result = value.AsDouble();
    } else {
      result = ResultWord(value, event.result);
    }
  });
  return result;
}

// Takes as many words as any event may have parameters; those beyond an event's own aren't looked
// at.
template <class Result, std::uint32_t eventWord>
Result Raise(HostObject* object, std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d,
             std::uint32_t e, std::uint32_t f, std::uint32_t g, std::uint32_t h) {
  const std::uint32_t words[] = {a, b, c, d, e, f, g, h};
  return Dispatch<Result>(eventWord, object, words);
}

constexpr std::size_t kMostParameterWords = 8;

template <class Result>
HostFunction RaiserOf(std::uint32_t eventWord) {
  return [eventWord]<std::uint32_t... index>(std::integer_sequence<std::uint32_t, index...>) {
    static const HostFunction kRaisers[] = {Entry(Raise<Result, index + 1>)...};
    return kRaisers[eventWord - 1];
  }
  (std::make_integer_sequence<std::uint32_t, kMostEvents>());
}

const PluginEventRecord& RequireEvent(const HostClass& hostClass, std::string_view name) {
  for (const HostClass* owner = &hostClass; owner; owner = owner->super) {
    for (const PluginEventRecord* event : owner->events) {
      if (SameName(Current().events[event->hostWord - 1].name, name)) return *event;
    }
  }
  throw UsageError(hostClass.name + " has no event " + std::string(name));
}

}  // namespace

void RegisterEvent(PluginEventRecord& record) {
  std::vector<Declaration>& events = Current().events;
  Declaration event = ParseDeclaration(record.declaration);
  std::size_t words = 0;
  for (const Parameter& parameter : event.parameters) {
    words += parameter.type.kind == Kind::kDouble ? 2 : 1;
  }
  if (events.size() == kMostEvents || words > kMostParameterWords) {
    throw UsageError("too many events or parameters: " + std::string(record.declaration));
  }
  events.push_back(std::move(event));
  record.hostWord = static_cast<std::uint32_t>(events.size());
}

void SetHandler(HostObject* object, std::string_view event, Object::Handler handler) {
  std::uint32_t word = RequireEvent(*object->hostClass, event).hostWord;
  Handlers*& handlers = HeadOf(object).handlers;
  if (!handlers) handlers = new Handlers;
  handlers->byEventWord[word] = std::move(handler);
}

void DropHandlers(HostObject* object) {
  delete std::exchange(HeadOf(object).handlers, nullptr);
}

HostFunction FindHandler(HostObject* object, std::uint32_t eventWord) {
  if (!object || eventWord == 0 || eventWord > Current().events.size()) return nullptr;
  Handlers* handlers = HeadOf(object).handlers;
  if (!handlers || !handlers->byEventWord.contains(eventWord)) return nullptr;
  Kind result = Current().events[eventWord - 1].result.kind;
  bool isNumber = result == Kind::kSingle || result == Kind::kDouble;
  return isNumber ? RaiserOf<double>(eventWord) : RaiserOf<std::uint32_t>(eventWord);
}

}  // namespace host
