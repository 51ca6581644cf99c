// In place of script/runtime/routine_entry.h: generated code passes arguments in its own way, so it
// reaches each C++ function through a descriptor. The call goes from the descriptor's first word,
// the thunk, with the second one in r2, to Adapt.
#pragma once

#include <cstdint>
#include <cstring>
#include <tuple>
#include <type_traits>
#include <utility>

namespace powerpc {

// What the thunk has saved, and passes on as results: r3 to r10, f1 to f13.
struct Registers {
  std::uint32_t general[8];
  double floating[13];
};

// `memory` is the caller's parameter area, where those arguments lie that found no register.
using Adapter = void (*)(Registers& registers, const std::uint32_t* memory);

struct Descriptor {
  void (*thunk)();
  Adapter adapter;
};

extern "C" void PowerPCThunk();

// Takes the arguments one after the other. Each has its place in the parameter area, even if it
// travels in a register.
class ArgumentReader {
 public:
  ArgumentReader(const Registers& registers, const std::uint32_t* memory)
      : mRegisters(registers), mMemory(memory) {}

  template <class T>
  T Next() {
    const int word = std::exchange(mWord, mWord + static_cast<int>(sizeof(T) / 4));
    T value;
    if constexpr (std::is_floating_point_v<T>) {
      const int index = mFloatingCount++;
      if (index < 13) return static_cast<T>(mRegisters.floating[index]);
      std::memcpy(&value, mMemory + word, sizeof value);
    } else {
      const std::uint32_t* const source = word < 8 ? mRegisters.general + word : mMemory + word;
      std::memcpy(&value, source, sizeof value);
    }
    return value;
  }

 private:
  const Registers& mRegisters;
  const std::uint32_t* mMemory;
  int mWord = 0;
  int mFloatingCount = 0;
};

template <class Result, class Call>
void PassResult(Registers& registers, Call call) {
  if constexpr (std::is_void_v<Result>) {
    call();
  } else if constexpr (std::is_floating_point_v<Result>) {
    registers.floating[0] = call();
  } else {
    const Result result = call();
    static_assert(sizeof result == 4);
    std::memcpy(&registers.general[0], &result, sizeof result);
  }
}

template <auto function, class Type = decltype(function)>
struct Entry;

template <auto function, class Result, class... Parameters>
struct Entry<function, Result (*)(Parameters...)> {
  static void Adapt(Registers& registers, const std::uint32_t* memory) {
    ArgumentReader reader(registers, memory);
    const std::tuple<Parameters...> arguments{reader.Next<Parameters>()...};
    PassResult<Result>(registers, [&] { return std::apply(function, arguments); });
  }
};

// Such routines take words only. They get as many as there is room for; the program makes that room
// wherever it calls one.
template <auto function, class Result, class... Parameters>
struct Entry<function, Result (*)(Parameters..., ...)> {
  static void Adapt(Registers& registers, const std::uint32_t* memory) {
    constexpr std::size_t kMostWords = 26;
    ArgumentReader reader(registers, memory);
    const std::tuple<Parameters...> arguments{reader.Next<Parameters>()...};
    const auto call = [&]<std::size_t... i>(std::index_sequence<i...>) {
      const std::uint32_t rest[] = {(static_cast<void>(i), reader.Next<std::uint32_t>())...};
      return std::apply([&](auto... fixed) { return function(fixed..., rest[i]...); }, arguments);
    };
    PassResult<Result>(registers, [&] {
      return call(std::make_index_sequence<kMostWords - sizeof...(Parameters)>());
    });
  }
};

}  // namespace powerpc

template <auto function>
decltype(function) EntryOf() {
  static const powerpc::Descriptor descriptor = {&powerpc::PowerPCThunk,
                                                 &powerpc::Entry<function>::Adapt};
  return reinterpret_cast<decltype(function)>(const_cast<powerpc::Descriptor*>(&descriptor));
}
