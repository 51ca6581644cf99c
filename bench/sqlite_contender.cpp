// SQLite as its users tune it: prepared statements, one transaction for each step. Both sides
// promise the same: what a step has saved outlives the process and a power cut.
#include <sqlite3.h>

#include <stdexcept>

#include "contender.h"

namespace {

class Statement {
 public:
  Statement(sqlite3* database, const char* sql) {
    if (sqlite3_prepare_v2(database, sql, -1, &statement_, nullptr) != SQLITE_OK) {
      throw std::runtime_error(sqlite3_errmsg(database));
    }
  }
  ~Statement() { sqlite3_finalize(statement_); }
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  void Bind(int place, std::int32_t value) { sqlite3_bind_int(statement_, place, value); }
  void Bind(int place, double value) { sqlite3_bind_double(statement_, place, value); }
  void Bind(int place, const std::string& value) {
    sqlite3_bind_text(statement_, place, value.data(), static_cast<int>(value.size()),
                      SQLITE_STATIC);
  }

  // False: no further row; the statement can be bound and run again.
  bool Step() {
    const int result = sqlite3_step(statement_);
    if (result == SQLITE_ROW) return true;
    if (result != SQLITE_DONE) throw std::runtime_error(sqlite3_errstr(result));
    sqlite3_reset(statement_);
    return false;
  }

  void Reset() { sqlite3_reset(statement_); }  // before the last row

  std::int32_t Integer(int column) { return sqlite3_column_int(statement_, column); }
  double Double(int column) { return sqlite3_column_double(statement_, column); }
  std::string Text(int column) {
    return reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
  }

 private:
  sqlite3_stmt* statement_ = nullptr;
};

class Sqlite : public Contender {
 public:
  Sqlite(const std::string& folder, std::uint32_t count)
      : path_(folder + "/people.sqlite"), count_(count) {
    Open();
    Run("create table Person (Key integer, Name varchar(64), Balance double, Birthday date)");
    Run("create unique index PersonKey on Person (Key)");
    Run("create index PersonName on Person (Name)");
    Run("create table Visit (Person integer, Place varchar(20))");
    Run("create index VisitPerson on Visit (Person)");
  }
  ~Sqlite() override { sqlite3_close(database_); }

  Outcome AddAll() override {
    const Transaction transaction(*this);
    Statement person(database_, "insert into Person values (?, ?, ?, ?)");
    for (std::uint32_t i = 0; i < count_; ++i) {
      const Person one(i, count_);
      person.Bind(1, one.key);
      person.Bind(2, one.name);
      person.Bind(3, one.balance);
      person.Bind(4, one.year * 10'000 + one.month * 100 + one.day);
      person.Step();
    }
    Statement visit(database_, "insert into Visit values (?, ?)");
    for (std::uint32_t i = 0; i < kVisits; ++i) {
      const Visit one(i, count_);
      visit.Bind(1, one.person);
      visit.Bind(2, one.place);
      visit.Step();
    }
    return {count_ + kVisits, 0};
  }

  Outcome Reopen() override {
    sqlite3_close(database_);
    Open();
    return {};
  }

  Outcome LookUp() override {
    const Transaction transaction(*this);
    Outcome outcome;
    Statement select(database_, "select Name, Balance from Person where Key = ?");
    for (std::uint32_t i = 0; i < kLookUps; ++i) {
      select.Bind(1, PickKey(i, count_));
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
    Statement select(database_, "select Balance from Person where Key >= ? and Key < ?");
    for (std::uint32_t i = 0; i < kRanges; ++i) {
      const std::int32_t low = Scatter(i, count_ - kRangeSize);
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

  Outcome Join() override {
    Outcome outcome;
    Statement select(database_,
                     "select Name, Place from Person, Visit where Person.Key = Visit.Person");
    while (select.Step()) {
      ++outcome.rows;
      outcome.sum += select.Text(0).size() + select.Text(1).size();
    }
    return outcome;
  }

  Outcome Group() override {
    Outcome outcome;
    Statement select(database_,
                     "select Birthday, count(*), sum(Balance), max(Key) from Person "
                     "group by Birthday");
    while (select.Step()) {
      ++outcome.rows;
      outcome.sum += select.Integer(1) + select.Double(2) + select.Integer(3);
    }
    return outcome;
  }

  Outcome UpdateTenth() override {
    return Change("update Person set Balance = 1 where Key < " + std::to_string(count_ / 10));
  }
  Outcome DeleteTenth() override {
    return Change("delete from Person where Key < " + std::to_string(count_ / 10));
  }

 private:
  class Transaction {
   public:
    explicit Transaction(Sqlite& owner) : owner_(owner) { owner_.Run("begin"); }
    ~Transaction() { owner_.Run("commit"); }

   private:
    Sqlite& owner_;
  };

  void Open() {
    if (sqlite3_open(path_.c_str(), &database_) != SQLITE_OK) {
      throw std::runtime_error(sqlite3_errmsg(database_));
    }
    Run("pragma journal_mode = delete");
    Run("pragma synchronous = full");
    Run("pragma cache_size = -" + std::to_string(kCacheSize / 1024));
  }

  void Run(const std::string& sql) {
    Statement statement(database_, sql.c_str());
    while (statement.Step()) {
    }
  }

  Outcome ReadKeys(const char* sql) {
    Outcome outcome;
    Statement select(database_, sql);
    while (select.Step()) {
      ++outcome.rows;
      outcome.sum += select.Integer(0) * (outcome.rows % 7);
    }
    return outcome;
  }

  Outcome Change(const std::string& sql) {
    const Transaction transaction(*this);
    Run(sql);
    return {static_cast<std::uint64_t>(sqlite3_changes(database_)), 0};
  }

  std::string path_;
  std::uint32_t count_;
  sqlite3* database_ = nullptr;
};

}  // namespace

std::unique_ptr<Contender> MakeSqlite(const std::string& folder, std::uint32_t count) {
  return std::make_unique<Sqlite>(folder, count);
}
