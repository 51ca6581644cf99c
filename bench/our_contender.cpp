// This database as a script uses it, through the substitute host.
#include <stdexcept>

#include "contender.h"
#include "host/host.h"

namespace {

// Reaches the database by names alone, as a script would, so the cost of each call through the
// host is part of the times. Execute and Select turn the database's errors into exceptions;
// ForEach walks a cursor and fills the Outcome.
class Ours : public Contender {
 public:
  Ours(const std::string& folder, std::uint32_t count)
      : mPath(folder + "/people.ydb"), mCount(count) {
    // The library is loaded and given its cache before the first database object is made.
    mHost.Load("Y4KS");
    mHost.Call("YolvaneInit", static_cast<std::int32_t>(kCacheSize));
    mDatabase = mHost.New("YDataBase");
    mDatabase.Call("Create", mHost.New("FolderItem", mPath), 4, 4096);
    Execute(
        "create table Person (Key Long unique, Name VarChar(64) indexed, Balance Double, "
        "Birthday Date)");
    Execute("create table Visit (Person Long indexed, Place VarChar(20))");
  }
  ~Ours() override {
    mDatabase.Call("Close");
    // Lets go of the database object while the library is still running; the shutdown comes last.
    mDatabase = {};
    mHost.Call("YolvaneShutDown");
  }

  Outcome AddAll() override {
    // Table and fields are fetched once, outside the loop, so that finding them by name is not
    // measured for every record.
    const host::Object people = Table("Person");
    const host::Object key = Field(people, "Key");
    const host::Object name = Field(people, "Name");
    const host::Object balance = Field(people, "Balance");
    const host::Object birthday = Field(people, "Birthday");
    for (std::uint32_t i = 0; i < mCount; ++i) {
      const Person one(i, mCount);
      people.Call("SetBlank");
      key.Set("Value", one.key);
      name.Call("SetString", one.name);
      balance.Set("Value", one.balance);
      birthday.Call("Set", one.year, one.month, one.day);
      people.Call("AddRecord");
    }
    const host::Object visits = Table("Visit");
    const host::Object person = Field(visits, "Person");
    const host::Object place = Field(visits, "Place");
    for (std::uint32_t i = 0; i < kVisits; ++i) {
      const Visit one(i, mCount);
      visits.Call("SetBlank");
      person.Set("Value", one.person);
      place.Call("SetString", one.place);
      visits.Call("AddRecord");
    }
    // Inside the step, so that the writing is paid for here and not by the next one.
    mDatabase.Call("Flush");
    // Counts both tables: 1,000,000 persons give 1,100,000 rows. Nothing was read, so the sum
    // stays 0.
    return {mCount + kVisits, 0};
  }

  Outcome Reopen() override {
    mDatabase.Call("Close");
    // Continues with a new object instead of the closed one. Later steps fetch their cursors from
    // it, and no table or field from before is kept.
    mDatabase = mHost.New("YDataBase");
    if (!mDatabase.Call("Open", mHost.New("FolderItem", mPath)).AsBoolean()) Fail();
    return {};
  }

  Outcome LookUp() override {
    Outcome outcome;
    for (std::uint32_t i = 0; i < kLookUps; ++i) {
      // Each look-up is a statement of its own, so the handling of its text is timed along with
      // the search.
      const host::Object found = Select("select Name, Balance from Person where Key = " +
                                        std::to_string(PickKey(i, mCount)));
      // A key that is not found leaves the row count one short, which RequireSame can then report.
      if (found.Get("RecordCount").AsInteger() == 0) continue;
      ++outcome.rows;
      // Length of the name plus the balance: key 100 has "Customer 791900 of 3" and 25, which adds
      // 20 + 25 = 45.
      outcome.sum += Column(found, 1).Call("GetString").AsString().size() +
                     Column(found, 2).Get("Value").AsDouble();
    }
    return outcome;
  }

  Outcome ReadRanges() override {
    Outcome outcome;
    for (std::uint32_t i = 0; i < kRanges; ++i) {
      // Low stays under mCount - 1,000, so the range ends within the keys and holds 1,000 of them.
      const std::int32_t low = Scatter(i, mCount - kRangeSize);
      const host::Object found =
          Select("select Balance from Person where Key >= " + std::to_string(low) + " and Key < " +
                 std::to_string(low + kRangeSize));
      // Fetched once for each cursor; it reads the row on which the cursor stands at the time.
      const host::Object balance = Column(found, 1);
      ForEach(found, outcome, [&] { return balance.Get("Value").AsDouble(); });
    }
    return outcome;
  }

  Outcome FindPattern() override {
    // The pattern spans the end of the number in a name and the start of the remainder, as in
    // "Customer 577 of 52".
    return ReadKeys("select Key from Person where Name regex '77 of 5'");
  }
  Outcome SelectSorted() override {
    return ReadKeys(
        "select Key from Person where Balance < 500 and Birthday >= '01/01/1980' "
        "order by Name");
  }

  Outcome Join() override {
    Outcome outcome;
    const host::Object found =
        Select("select Name, Place from Person, Visit where Person.Key = Visit.Person");
    const host::Object name = Column(found, 1);
    const host::Object place = Column(found, 2);
    ForEach(found, outcome, [&] {
      return static_cast<double>(name.Call("GetString").AsString().size() +
                                 place.Call("GetString").AsString().size());
    });
    return outcome;
  }

  // Year, month and day follow from the key modulo 70, 12 and 28, so birthdays repeat after 420
  // keys and there are 420 groups. All three aggregates go into the sum, so an error in one of
  // them shows.
  Outcome Group() override {
    Outcome outcome;
    const host::Object found =
        Select("select Birthday, Count(*), Sum(Balance), Max(Key) from Person group by Birthday");
    const host::Object count = Column(found, 2);
    const host::Object sum = Column(found, 3);
    const host::Object greatest = Column(found, 4);
    ForEach(found, outcome, [&] {
      return count.Get("Value").AsInteger() + sum.Get("Value").AsDouble() +
             greatest.Get("Value").AsInteger();
    });
    return outcome;
  }

  Outcome UpdateTenth() override {
    return Change("update Person set Balance = 1 where Key < " + std::to_string(mCount / 10));
  }
  // Takes the same keys as UpdateTenth, 0 to 99,999 of a million, so it has to run after it: the
  // other way round, the update would find no record.
  Outcome DeleteTenth() override {
    return Change("delete from Person where Key < " + std::to_string(mCount / 10));
  }

 private:
  [[noreturn]] void Fail() const {
    throw std::runtime_error(mDatabase.Get("ErrString").AsString());
  }

  // An error is told by ErrNumber, not by the count, which is returned for Change to report as
  // rows.
  std::int32_t Execute(const std::string& sql) {
    const std::int32_t count = mDatabase.Call("SqlExecute", sql).AsInteger();
    if (mDatabase.Get("ErrNumber").AsInteger() != 0) Fail();
    return count;
  }

  Outcome Change(const std::string& sql) {
    const std::int32_t count = Execute(sql);
    mDatabase.Call("Flush");
    return {static_cast<std::uint64_t>(count), 0};
  }

  // Nil means that the statement failed. A search without a match is told by RecordCount instead,
  // as LookUp does.
  host::Object Select(const std::string& sql) const {
    host::Object cursor = mDatabase.Call("SqlSelect", sql).AsObject();
    if (cursor.IsNil()) Fail();
    return cursor;
  }

  host::Object Table(const char* name) const {
    return mDatabase.Call("BaseObject", name).AsObject();
  }
  static host::Object Field(const host::Object& table, const char* name) {
    return table.Call("Field", name).AsObject();
  }
  // Places count from 1, in the order of the select list.
  static host::Object Column(const host::Object& cursor, std::int32_t place) {
    return cursor.Call("Field", place).AsObject();
  }

  // An empty cursor ends the loop before read is called. The row is counted before it is read, and
  // ReadKeys relies on that: its first row is number 1.
  template <class Read>
  static void ForEach(const host::Object& cursor, Outcome& outcome, Read read) {
    for (bool more = cursor.Call("FirstRecord").AsBoolean(); more;
         more = cursor.Call("NextRecord").AsBoolean()) {
      ++outcome.rows;
      outcome.sum += read();
    }
  }

  Outcome ReadKeys(const char* sql) const {
    Outcome outcome;
    const host::Object found = Select(sql);
    const host::Object key = Column(found, 1);
    // The weight makes the sum depend on the order of the rows: keys 10 and 20 give 10 * 1 + 20 *
    // 2 = 50, but 40 the other way round. Every seventh row weighs 0.
    ForEach(found, outcome,
            [&] { return static_cast<double>(key.Get("Value").AsInteger()) * (outcome.rows % 7); });
    return outcome;
  }

  // Declared first and so destroyed last, after the objects that came from it.
  host::Host mHost;
  std::string mPath;
  std::uint32_t mCount;
  host::Object mDatabase;
};

}  // namespace

std::unique_ptr<Contender> MakeOurs(const std::string& folder, std::uint32_t count) {
  return std::make_unique<Ours>(folder, count);
}
