// This database beside SQLite: the same steps on the same data, each side in a process of its own.
// Prints the times and their ratio; below 1 this database is ahead.
//
//   comparison [records]...         one size after another; 100,000 and 1,000,000 when not given
//   comparison ours|sqlite records  one side only, for a profiler
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <stdexcept>
#include <vector>

#include "contender.h"

namespace {

// A pointer to a member function lets one table drive both sides: the virtual call made through it
// lands in whichever engine is being measured.
struct Step {
  const char* what;
  Outcome (Contender::*run)();
};

// The order is part of the test, since each step works on what the earlier ones left. Adding comes
// first because RunSteps measures the folder after step 0, and the two steps that change records
// come last so that the searches still see all of them.
constexpr Step kSteps[] = {
    {"add all records", &Contender::AddAll},
    {"reopen", &Contender::Reopen},
    {"100,000 look-ups by key", &Contender::LookUp},
    {"1,000 ranges of 1,000", &Contender::ReadRanges},
    {"pattern in a text", &Contender::FindPattern},
    {"two conditions, sorted", &Contender::SelectSorted},
    {"join with 100,000 records", &Contender::Join},
    {"groups with three aggregates", &Contender::Group},
    {"update a tenth", &Contender::UpdateTenth},
    {"delete a tenth", &Contender::DeleteTenth},
};
constexpr std::size_t kStepCount = std::size(kSteps);

// Plain numbers in arrays of fixed size, without pointers, so that RunApart can send the bytes of
// a report from one process to another.
struct Report {
  std::array<double, kStepCount> seconds{};
  std::array<Outcome, kStepCount> outcomes{};
  double megabytesOnDisk = 0;  // after all was added
  double megabytesOfMemory = 0;
};

using Maker = std::unique_ptr<Contender>(const std::string& folder, std::uint32_t count);

// The value is a high-water mark in kilobytes, as Linux counts it, and does not fall when memory
// is freed.
double PeakMemory() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss / 1024.0;
}

// Adds up the files directly in the folder; a folder inside it would not be entered.
double SizeOf(const std::string& folder) {
  double size = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder)) size += file.file_size();
  return size / (1 << 20);
}

Report RunSteps(Maker* make, std::uint32_t count) {
  Report report;
  const double memoryBefore = PeakMemory();
  // mkdtemp replaces the six X in place, so the string must be a changeable one, and afterwards it
  // holds the real path.
  std::string folder = std::filesystem::temp_directory_path() / "comparisonXXXXXX";
  if (!mkdtemp(folder.data())) throw std::runtime_error("no temporary folder");
  {
    // The inner block ends the contender's life, and so runs its destructor, before the folder is
    // removed below.
    const std::unique_ptr<Contender> contender = make(folder, count);
    for (std::size_t i = 0; i < kStepCount; ++i) {
      const auto run = kSteps[i].run;
      const auto start = std::chrono::steady_clock::now();
      const Outcome outcome = (*contender.*run)();
      const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
      // Stored only after the clock was read, so that the bookkeeping stays out of the measured
      // time.
      report.outcomes[i] = outcome;
      report.seconds[i] = time.count();
      if (i == 0) report.megabytesOnDisk = SizeOf(folder);
    }
  }
  std::filesystem::remove_all(folder);
  // Only the growth since the start is charged to the side.
  report.megabytesOfMemory = PeakMemory() - memoryBefore;
  return report;
}

// In a process of its own, so that its memory can be told and one side leaves the other no mess.
Report RunApart(Maker* make, std::uint32_t count) {
  int ends[2];
  if (pipe(ends) != 0) throw std::runtime_error("no pipe");
  const pid_t child = fork();
  if (child == 0) {
    const Report report = RunSteps(make, count);
    // A report is 256 bytes where double and uint64_t take eight (80 + 160 + 16). That fits into a
    // pipe at once, so the child need not wait for the reader and one read gets it whole.
    const bool isWritten = write(ends[1], &report, sizeof report) == sizeof report;
    // _exit leaves out the exit handlers and output buffers that the child copied from its parent,
    // so no text is printed twice.
    _exit(isWritten ? 0 : 1);
  }
  // The parent must give up its own writing end: otherwise the read below would wait for ever if
  // the child ended without a report.
  close(ends[1]);
  Report report;
  const bool isRead = read(ends[0], &report, sizeof report) == sizeof report;
  close(ends[0]);
  waitpid(child, nullptr, 0);
  if (!isRead) throw std::runtime_error("a side failed");
  return report;
}

// Sums may differ by a billionth of the other side's, as adding doubles in another order rounds
// differently: 2,000,000,000 allows a difference of 2. Where their sum is 0, ours must be 0 too. A
// difference is printed and the run goes on.
void RequireSame(const char* what, const Outcome& ours, const Outcome& theirs) {
  const double difference = std::abs(ours.sum - theirs.sum);
  if (ours.rows == theirs.rows && difference <= 1e-9 * std::abs(theirs.sum)) return;
  std::printf("%s: the results differ: %llu rows and %.0f, %llu and %.0f\n", what,
              static_cast<unsigned long long>(ours.rows), ours.sum,
              static_cast<unsigned long long>(theirs.rows), theirs.sum);
}

void PrintRow(const char* what, double ours, double theirs, const char* unit) {
  std::printf("| %-29s | %9.3f %-2s | %9.3f %-2s | %6.2f |\n", what, ours, unit, theirs, unit,
              ours / theirs);
}

void Compare(std::uint32_t count) {
  // RunApart waits for its child, so the sides never run at the same time and compete for the
  // machine.
  const Report ours = RunApart(MakeOurs, count);
  const Report theirs = RunApart(MakeSqlite, count);
  std::printf("\n| %-29s | %12s | %12s | %6s |\n", (std::to_string(count) + " records").c_str(),
              "ours", "SQLite", "ratio");
  std::printf("|-------------------------------|-------------:|-------------:|-------:|\n");
  for (std::size_t i = 0; i < kStepCount; ++i) {
    PrintRow(kSteps[i].what, ours.seconds[i], theirs.seconds[i], "s");
  }
  PrintRow("size on disk", ours.megabytesOnDisk, theirs.megabytesOnDisk, "MB");
  PrintRow("peak memory", ours.megabytesOfMemory, theirs.megabytesOfMemory, "MB");
  for (std::size_t i = 0; i < kStepCount; ++i) {
    RequireSame(kSteps[i].what, ours.outcomes[i], theirs.outcomes[i]);
  }
  // Empties the buffer before the next size forks, so the children inherit no pending text.
  std::fflush(stdout);
}

// A text that is no number becomes 0 and is refused as well. The limit comes from ReadRanges,
// which picks its low key out of count - 1,000 values: 1,000 records would leave none.
std::uint32_t ToCount(const char* text) {
  const auto count = static_cast<std::uint32_t>(std::strtoul(text, nullptr, 10));
  if (count <= kRangeSize) throw std::runtime_error("more than 1,000 records are needed");
  return count;
}

}  // namespace

int main(int argc, char** argv) {
  try {
    // argc is tested first, so argv[2] exists when a side is chosen. A side without a count falls
    // through to ToCount, which refuses its name.
    const bool isOurs = argc > 2 && std::strcmp(argv[1], "ours") == 0;
    if (isOurs || (argc > 2 && std::strcmp(argv[1], "sqlite") == 0)) {
      // Runs without a fork, in the process that a profiler is attached to.
      const Report report = RunSteps(isOurs ? MakeOurs : MakeSqlite, ToCount(argv[2]));
      for (std::size_t i = 0; i < kStepCount; ++i) {
        std::printf("%-29s %9.3f s\n", kSteps[i].what, report.seconds[i]);
      }
      return 0;
    }
    std::vector<std::uint32_t> counts;
    for (int i = 1; i < argc; ++i) counts.push_back(ToCount(argv[i]));
    if (counts.empty()) counts = {100'000, 1'000'000};
    for (const std::uint32_t count : counts) Compare(count);
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "comparison: %s\n", failure.what());
    return 1;
  }
  return 0;
}
