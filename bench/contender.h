// One side of the comparison: a database engine that goes through the steps that all do.
//
// Person has as many records as the benchmark is asked for: Key, each number from 0 on once, in a
// scattered order; Name, Balance and Birthday, which follow from it. Visit has 100,000 records that
// name a person by the key, and a place.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "scatter.h"

constexpr std::uint32_t kCacheSize = 64 << 20;
constexpr std::uint32_t kLookUps = 100'000;
constexpr std::uint32_t kRanges = 1'000;
constexpr std::uint32_t kRangeSize = 1'000;
constexpr std::uint32_t kVisits = 100'000;

// The key of a person whose record lies anywhere: the order differs from that of the records.
inline std::int32_t PickKey(std::uint32_t i, std::uint32_t count) {
  return static_cast<std::int32_t>(i * 48'271ULL % count);
}

struct Person {
  Person(std::uint32_t number, std::uint32_t count)
      : key(Scatter(number, count)),
        name("Customer " + std::to_string(key * 7919LL % 1'000'003) + " of " +
             std::to_string(key % 97)),
        balance(key % 10'000 / 4.0),
        year(1950 + key % 70),
        month(1 + key % 12),
        day(1 + key % 28) {}

  std::int32_t key;
  std::string name;
  double balance;
  std::int32_t year, month, day;
};

struct Visit {
  Visit(std::uint32_t number, std::uint32_t personCount)
      : person(PickKey(number, personCount)), place("Place " + std::to_string(number % 50)) {}

  std::int32_t person;
  std::string place;
};

// What is in the result of a step, so that it can be compared: the rows, and a sum over what was
// read from them.
struct Outcome {
  std::uint64_t rows = 0;
  double sum = 0;
};

class Contender {
 public:
  virtual ~Contender() = default;

  // The steps, in the order in which they run. Each leaves nothing to be written.
  virtual Outcome AddAll() = 0;
  virtual Outcome Reopen() = 0;
  virtual Outcome LookUp() = 0;
  virtual Outcome ReadRanges() = 0;
  virtual Outcome FindPattern() = 0;
  virtual Outcome SelectSorted() = 0;
  virtual Outcome Join() = 0;
  virtual Outcome Group() = 0;
  virtual Outcome UpdateTenth() = 0;
  virtual Outcome DeleteTenth() = 0;
};

// Each begins a database in the folder.
std::unique_ptr<Contender> MakeSqlite(const std::string& folder, std::uint32_t count);
std::unique_ptr<Contender> MakeOurs(const std::string& folder, std::uint32_t count);
