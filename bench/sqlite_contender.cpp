// SQLite as its users tune it: prepared statements, one transaction for each step, no journal and
// no waiting for the disk, since the other side has neither.
#include <sqlite3.h>

#include <stdexcept>

#include "contender.h"

namespace {

// Owns one prepared statement and finalizes it in the destructor; copies are deleted because two
// owners would finalize the same handle twice. A run is Bind, then Step until it answers false.
class Statement {
 public:
  Statement(sqlite3* database, const char* sql) {
    if (sqlite3_prepare_v2(database, sql, -1, &mStatement, nullptr) != SQLITE_OK) {
      throw std::runtime_error(sqlite3_errmsg(database));
    }
  }
  ~Statement() { sqlite3_finalize(mStatement); }
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  void Bind(int place, std::int32_t value) { sqlite3_bind_int(mStatement, place, value); }
  void Bind(int place, double value) { sqlite3_bind_double(mStatement, place, value); }
  void Bind(int place, const std::string& value) {
    // SQLITE_STATIC makes SQLite keep the pointer instead of copying the text, so the caller's
    // string must stay alive and unchanged until the statement has run.
    sqlite3_bind_text(mStatement, place, value.data(), static_cast<int>(value.size()),
                      SQLITE_STATIC);
  }

  // False: no further row; the statement can be bound and run again.
  bool Step() {
    const int result = sqlite3_step(mStatement);
    if (result == SQLITE_ROW) return true;
    if (result != SQLITE_DONE) throw std::runtime_error(sqlite3_errstr(result));
    // SQLite refuses to bind to a statement that is still running, hence the reset at the end. It
    // leaves the bound values in place.
    sqlite3_reset(mStatement);
    return false;
  }

  // For a caller that stops while there may be more rows, as LookUp does after the one row of its
  // key.
  void Reset() { sqlite3_reset(mStatement); }  // before the last row

  // Columns count from 0, the places in Bind from 1.
  std::int32_t Integer(int column) { return sqlite3_column_int(mStatement, column); }
  double Double(int column) { return sqlite3_column_double(mStatement, column); }
  std::string Text(int column) {
    return reinterpret_cast<const char*>(sqlite3_column_text(mStatement, column));
  }

 private:
  sqlite3_stmt* mStatement = nullptr;
};

class Sqlite : public Contender {
 public:
  // The file must not hold these tables yet, or creating them throws.
  Sqlite(const std::string& folder, std::uint32_t count)
      : mPath(folder + "/people.sqlite"), mCount(count) {
    Open();
    Run("create table Person (Key integer, Name varchar(64), Balance double, Birthday date)");
    Run("create unique index PersonKey on Person (Key)");
    Run("create index PersonName on Person (Name)");
    Run("create table Visit (Person integer, Place varchar(20))");
    Run("create index VisitPerson on Visit (Person)");
  }
  // sqlite3_close refuses while statements are open; here they are all locals of methods that have
  // returned.
  ~Sqlite() override { sqlite3_close(mDatabase); }

  Outcome AddAll() override {
    // Declared before the statements and so destroyed after them: they are finalized when the
    // commit runs.
    const Transaction transaction(*this);
    Statement person(mDatabase, "insert into Person values (?, ?, ?, ?)");
    for (std::uint32_t i = 0; i < mCount; ++i) {
      const Person one(i, mCount);
      person.Bind(1, one.key);
      person.Bind(2, one.name);
      person.Bind(3, one.balance);
      // Makes a number that sorts like the date: 1 January 1980 gives 19800000 + 100 + 1 =
      // 19800101, the form that SelectSorted compares with.
      person.Bind(4, one.year * 10'000 + one.month * 100 + one.day);
      // An insert yields no row, so this one call runs it to the end and resets it for the next
      // round.
      person.Step();
    }
    Statement visit(mDatabase, "insert into Visit values (?, ?)");
    for (std::uint32_t i = 0; i < kVisits; ++i) {
      const Visit one(i, mCount);
      visit.Bind(1, one.person);
      visit.Bind(2, one.place);
      visit.Step();
    }
    return {mCount + kVisits, 0};
  }

  Outcome Reopen() override {
    sqlite3_close(mDatabase);
    Open();
    return {};
  }

  Outcome LookUp() override {
    const Transaction transaction(*this);
    Outcome outcome;
    Statement select(mDatabase, "select Name, Balance from Person where Key = ?");
    for (std::uint32_t i = 0; i < kLookUps; ++i) {
      select.Bind(1, PickKey(i, mCount));
      // For a key that isn't there Step has already reset the statement, so the round can end
      // without Reset.
      if (!select.Step()) continue;
      ++outcome.rows;
      outcome.sum += select.Text(0).size() + select.Double(1);
      select.Reset();
    }
    return outcome;
  }

  Outcome ReadRanges() override {
    const Transaction transaction(*this);
    Outcome outcome;
    Statement select(mDatabase, "select Balance from Person where Key >= ? and Key < ?");
    for (std::uint32_t i = 0; i < kRanges; ++i) {
      // Keeps the whole range below mCount: with 1000 people and ranges of 100, low is at most 899
      // and the upper bound 999. mCount must be greater than kRangeSize, since Scatter divides by
      // the difference.
      const std::int32_t low = Scatter(i, mCount - kRangeSize);
      select.Bind(1, low);
      select.Bind(2, static_cast<std::int32_t>(low + kRangeSize));
      while (select.Step()) {
        ++outcome.rows;
        outcome.sum += select.Double(0);
      }
    }
    return outcome;
  }

  Outcome FindPattern() override {
    return ReadKeys("select Key from Person where Name like '%77 of 5%'");
  }
  Outcome SelectSorted() override {
    return ReadKeys(
        "select Key from Person where Balance < 500 and Birthday >= 19800101 "
        "order by Name");
  }

  // A single SELECT runs in a transaction of its own, so none is begun here; the same holds for
  // Group and ReadKeys.
  Outcome Join() override {
    Outcome outcome;
    Statement select(mDatabase,
                     "select Name, Place from Person, Visit where Person.Key = Visit.Person");
    while (select.Step()) {
      ++outcome.rows;
      outcome.sum += select.Text(0).size() + select.Text(1).size();
    }
    return outcome;
  }

  Outcome Group() override {
    Outcome outcome;
    Statement select(mDatabase,
                     "select Birthday, count(*), sum(Balance), max(Key) from Person "
                     "group by Birthday");
    while (select.Step()) {
      ++outcome.rows;
      outcome.sum += select.Integer(1) + select.Double(2) + select.Integer(3);
    }
    return outcome;
  }

  Outcome UpdateTenth() override {
    // The division rounds down: 25 people give the limit 2, hence the keys below 2.
    return Change("update Person set Balance = 1 where Key < " + std::to_string(mCount / 10));
  }
  Outcome DeleteTenth() override {
    return Change("delete from Person where Key < " + std::to_string(mCount / 10));
  }

 private:
  // Begins in the constructor and commits in the destructor, so a method's return value is worked
  // out before the commit.
  class Transaction {
   public:
    explicit Transaction(Sqlite& owner) : mOwner(owner) { mOwner.Run("begin"); }
    ~Transaction() { mOwner.Run("commit"); }

   private:
    Sqlite& mOwner;
  };

  void Open() {
    if (sqlite3_open(mPath.c_str(), &mDatabase) != SQLITE_OK) {
      throw std::runtime_error(sqlite3_errmsg(mDatabase));
    }
    Run("pragma journal_mode = off");
    Run("pragma synchronous = off");
    // A negative cache_size counts in KiB, a positive one in pages. 8388608 bytes become -8192.
    Run("pragma cache_size = -" + std::to_string(kCacheSize / 1024));
  }

  void Run(const std::string& sql) {
    Statement statement(mDatabase, sql.c_str());
    while (statement.Step()) {
    }
  }

  Outcome ReadKeys(const char* sql) {
    Outcome outcome;
    Statement select(mDatabase, sql);
    while (select.Step()) {
      ++outcome.rows;
      // The factor makes the sum depend on the order of the rows: keys 5 and 3 give 5 * 1 + 3 * 2
      // = 11, the other way round 13. Every seventh row adds 0.
      outcome.sum += select.Integer(0) * (outcome.rows % 7);
    }
    return outcome;
  }

  Outcome Change(const std::string& sql) {
    const Transaction transaction(*this);
    Run(sql);
    // Counts the rows of the latest insert, update or delete, which is the statement just run.
    return {static_cast<std::uint64_t>(sqlite3_changes(mDatabase)), 0};
  }

  std::string mPath;
  std::uint32_t mCount;
  sqlite3* mDatabase = nullptr;
};

}  // namespace

std::unique_ptr<Contender> MakeSqlite(const std::string& folder, std::uint32_t count) {
  return std::make_unique<Sqlite>(folder, count);
}
