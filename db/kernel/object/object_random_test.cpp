// A long random run of everything that a program does with its base objects and their records, with
// the schema changing all the while, against a plain model.
#include <algorithm>
#include <cstring>
#include <map>
#include <random>

#include "db/kernel/object/formula_test_support.h"
#include "db/kernel/object/object_pointer.h"
#include "db/kernel/object/object_test_support.h"
#include "db/kernel/object/sort_order.h"

namespace {

using Kind = OBL_BaseObject::Inheritance;
using Control = OBL_Link::DeletionControl;

// A field as the model knows it. With a formula its value is always computed by Sum, and what a
// record may hold under its name is not read.
struct ModelField {
  std::string name;
  u8 type = kTypeLong;
  bool isNullable = false;
  bool isUnique = false;
  std::string formula;  // of a calculated field
  // Null once the target has been dropped; such a field then only takes "0".
  struct ModelObject* target = nullptr;
  Control control = OBL_Link::kSetNull;

  // What a new record shows in this field before it is set: "0" for pointers and for numbers that
  // can't be NULL, "-" for nullable numbers and for texts.
  std::string Blank() const {
    return type == kTypeObjectPtr || (type == kTypeLong && !isNullable) ? "0" : "-";
  }
};

struct ModelRecord {
  // 0 in a root object, and also when the parent's record was deleted without this one.
  RecID part = 0;                             // in the parent
  std::map<std::string, std::string> values;  // as they read, "-" for none
};

struct ModelObject {
  std::string name;
  ModelObject* parent = nullptr;
  // Equals the childKind of the parent, since all children of one object are derived in the same
  // way.
  Kind kind = OBL_BaseObject::kNoInheritance;  // of its own derivation
  Kind childKind = OBL_BaseObject::kNoInheritance;
  std::vector<ModelField> fields;
  std::map<RecID, ModelRecord> records;
  std::string key;  // of its own

  ModelField* Find(const std::string& wanted) {
    for (ModelField& field : fields) {
      if (field.name == wanted) return &field;
    }
    return nullptr;
  }
};

// The error expected when a unique field would hold a value twice.
constexpr i32 kTaken = 344;

using Place = std::pair<ModelObject*, RecID>;

// Does each step on the database and on the model and compares the two. The objects are held by
// pointer, so a ModelObject* stays valid while the list grows; fields lie directly in their
// vector, so a reference to one doesn't survive adding or erasing fields.
class ObjectRandomTest : public ObjectTest, public testing::WithParamInterface<int> {
 protected:
  ObjectRandomTest() : random(GetParam()) {
    FormulaCompiler = CompileSum;
    // Odd seeds make links with kRestrict, even ones with kCascade, so a run never has both.
    // Whether a deletion is refused then can't depend on how far a cascade has come.
    canRestrict = GetParam() % 2 != 0;
  }
  ~ObjectRandomTest() override { FormulaCompiler = nullptr; }

  // The count must not be 0, so callers test for empty lists first. The generator's numbers are
  // laid down by the standard and the remainder adds nothing of the library's own, so a seed means
  // the same run everywhere.
  u32 Pick(u32 count) { return random() % count; }
  template <class T>
  T& OneOf(std::vector<T>& items) {
    return items[Pick(static_cast<u32>(items.size()))];
  }
  ModelObject& AnyObject() { return *OneOf(objects); }
  // Goes by the model's name, so a renamed object must get its new name here right after the
  // database has taken it.
  Object& Real(const ModelObject& object) { return Table(object.name.c_str()); }
  static FBL_BaseField& Real(Object& object, const ModelField& field) {
    return *object.FindField(field.name.c_str());
  }
  // One counter serves objects and fields and never goes back, so a name is never given out twice
  // and a higher number means a later name. RandomFormula relies on that.
  std::string NewName(char first) { return first + std::to_string(++lastName); }

  // Root first.
  static std::vector<ModelObject*> Chain(ModelObject& object) {
    std::vector<ModelObject*> chain;
    for (ModelObject* level = &object; level; level = level->parent)
      chain.insert(chain.begin(), level);
    return chain;
  }
  std::vector<ModelObject*> ChildrenOf(const ModelObject& object) {
    std::vector<ModelObject*> children;
    for (const auto& other : objects) {
      if (other->parent == &object) children.push_back(other.get());
    }
    return children;
  }

  // ---- What the model says

  static RecID PartIn(ModelObject& object, RecID record, const ModelObject& level) {
    ModelObject* at = &object;
    // Climbs from derived to parent. If record 5 has part 3 in its parent and that one has part 0,
    // the result for the root is 0. The level must be in the chain of the object.
    for (; at != &level && record != 0; at = at->parent) record = at->records.at(record).part;
    return record;
  }

  std::string ValueOf(ModelObject& object, RecID record, ModelObject& level,
                      const ModelField& field) {
    const RecID part = PartIn(object, record, level);
    // A formula belongs to the level that declares it, so it is summed over that level's part and
    // sees no fields of objects derived from it.
    if (!field.formula.empty()) return std::to_string(Sum(level, part, field.formula));
    return part != 0 ? level.records.at(part).values.at(field.name) : field.Blank();
  }

  // NULL reads as 0, also for a formula with an unknown name.
  i32 Sum(ModelObject& object, RecID record, const std::string& formula) {
    i32 sum = 0;
    for (size_t at = 0; record != 0 && at < formula.size();) {
      // For "F2+F7" the first pass takes "F2" and goes on at 3; the second finds no further plus,
      // takes the rest and ends the loop.
      const size_t end = std::min(formula.find('+', at), formula.size());
      const std::string name = formula.substr(at, end - at);
      at = end + 1;
      bool isKnown = false;
      for (ModelObject* const level : Chain(object)) {
        const ModelField* const field = level->Find(name);
        if (!field) continue;
        isKnown = true;
        // A text or pointer field is a known name but adds nothing. The "-" of a NULL becomes 0 in
        // atoi.
        if (field->type == kTypeLong)
          sum += std::atoi(ValueOf(object, record, *level, *field).c_str());
      }
      if (!isKnown) return 0;
    }
    return sum;
  }

  static bool IsTaken(ModelObject& object, const ModelField& field, const std::string& value,
                      RecID except) {
    // Only NULL may occur more than once. In a text field "-" stands for an empty text, which
    // counts as a value, so two of them collide.
    if (!field.isUnique || (field.isNullable && value == "-")) return false;
    return std::any_of(object.records.begin(), object.records.end(), [&](const auto& entry) {
      return entry.first != except && entry.second.values.at(field.name) == value;
    });
  }

  static bool HasDuplicates(ModelObject& object, const ModelField& field) {
    // IsTaken finds nothing for a field that isn't unique, so the question is put with a copy that
    // is.
    ModelField unique = field;
    unique.isUnique = true;
    return std::any_of(object.records.begin(), object.records.end(), [&](const auto& entry) {
      return IsTaken(object, unique, entry.second.values.at(field.name), entry.first);
    });
  }

  // The records that go with one: its own parts, and its parts in derived objects.
  void Collect(ModelObject* object, RecID record, std::set<Place>& doomed) {
    if (object->childKind == OBL_BaseObject::kOneChild) {
      for (ModelObject* const child : ChildrenOf(*object)) {
        for (const auto& [other, content] : child->records) {
          // Starts again from the derived record, as the climb at the end brings in this one too.
          // With A's record 1 in B's 2 and that in C's 4, the set gets C 4, then B 2 and A 1.
          if (content.part == record) return Collect(child, other, doomed);
        }
      }
    }
    if (!doomed.insert({object, record}).second) return;
    // Here several derived records may share the part, and all of them go. With kNoInheritance
    // none does; Remove only sets their part to 0.
    if (object->childKind == OBL_BaseObject::kManyChildren) {
      for (ModelObject* const child : ChildrenOf(*object)) {
        for (const auto& [other, content] : child->records) {
          if (content.part == record) Collect(child, other, doomed);
        }
      }
    }
    // Upwards only one-to-one parts go along. A parent of many children keeps its record when one
    // child's record is deleted.
    for (ModelObject* level = object; level->kind == OBL_BaseObject::kOneChild;) {
      record = level->records.at(record).part;
      level = level->parent;
      if (record == 0) break;
      doomed.insert({level, record});
    }
  }

  template <class F>
  void ForEachPointer(F&& visit) {
    // Visits the pointers that lead somewhere, and hands over the value itself so that the visitor
    // can clear it. The visitor must not add or erase records.
    for (const auto& object : objects) {
      for (const ModelField& field : object->fields) {
        if (field.type != kTypeObjectPtr || !field.target) continue;
        for (auto& [record, content] : object->records) {
          std::string& value = content.values.at(field.name);
          if (value != "0") {
            visit(Place(object.get(), record), field,
                  Place(field.target, static_cast<RecID>(std::atoi(value.c_str()))), value);
          }
        }
      }
    }
  }

  // False: a link refuses.
  bool Remove(std::set<Place> doomed) {
    bool isAllowed = true;
    // A record reached by a cascade can be pointed to in turn, so the search is repeated until a
    // pass adds nothing.
    for (bool hasGrown = true; hasGrown;) {
      const size_t size = doomed.size();
      std::set<Place> pointing;
      ForEachPointer([&](Place from, const ModelField& field, Place to, std::string&) {
        // A pointer from a record that goes as well neither cascades nor refuses.
        if (!doomed.count(to) || doomed.count(from)) return;
        if (field.control == OBL_Link::kCascade) pointing.insert(from);
        if (field.control == OBL_Link::kRestrict) isAllowed = false;
      });
      // Collect and not a plain insert, because the pointing record may have parts and derived
      // records that go with it.
      for (const auto& [object, record] : pointing) Collect(object, record, doomed);
      hasGrown = doomed.size() != size;
    }
    // Nothing has been changed up to here, so a refused deletion leaves the model as it was.
    if (!isAllowed) return false;
    ForEachPointer([&](Place, const ModelField&, Place to, std::string& value) {
      if (doomed.count(to)) value = "0";
    });
    for (const auto& [object, record] : doomed) {
      object->records.erase(record);
      for (ModelObject* const child : ChildrenOf(*object)) {
        for (auto& entry : child->records) {
          // The derived records still here outlive their part and go on without one.
          if (entry.second.part == record) entry.second.part = 0;
        }
      }
    }
    return true;
  }

  // ---- Records

  std::string RandomValue(const ModelField& field) {
    if (field.type == kTypeObjectPtr) {
      if (!field.target || field.target->records.empty() || Pick(4) == 0) return "0";
      auto entry = field.target->records.begin();
      std::advance(entry, Pick(static_cast<u32>(field.target->records.size())));
      return std::to_string(entry->first);
    }
    // Twelve numbers make equal values common, so searches find several records. Unique fields
    // draw from 500, so most additions succeed and some still collide.
    const std::string number = std::to_string(Pick(field.isUnique ? 500 : 12));
    // Two of three texts start with a letter. "w7" reads as 0 when ChangeType makes it a number, a
    // bare "7" stays 7.
    return field.type == kTypeLong || Pick(3) == 0 ? number : "w" + number;
  }

  // Points into the model's list of fields, so it is good only until fields are added or erased.
  struct Edit {
    ModelObject* level;
    const ModelField* field;
    std::string value;
  };

  // Sets about share percent of the stored fields in the current record of the database, inherited
  // ones included, and doesn't save them. The caller brings the returned edits into the model if
  // they are accepted.
  std::vector<Edit> SetRandomValues(ModelObject& object, u32 share) {
    std::vector<Edit> edits;
    for (ModelObject* const level : Chain(object)) {
      for (const ModelField& field : level->fields) {
        if (!field.formula.empty() || Pick(100) >= share) continue;
        edits.push_back({level, &field, RandomValue(field)});
        Real(Real(object), field).SetFromText(edits.back().value.c_str());
      }
    }
    return edits;
  }

  void AddRecord(ModelObject& object) {
    Object& real = Real(object);
    // Starts from a loaded record now and then, so that values SetBlank failed to clear would show
    // up in the new one.
    if (Pick(3) == 0) real.LastRecord();
    real.SetBlank();
    std::map<ModelObject*, ModelRecord> parts;
    for (ModelObject* const level : Chain(object)) {
      for (const ModelField& field : level->fields) {
        // Fields that get no edit must come out blank, so the blanks go in before the edits.
        if (field.formula.empty()) parts[level].values[field.name] = field.Blank();
      }
    }
    for (const Edit& edit : SetRandomValues(object, 80)) {
      parts[edit.level].values[edit.field->name] = edit.value;
    }
    bool isTaken = false;
    for (auto& [level, part] : parts) {
      for (const ModelField& field : level->fields) {
        // The new record has no number yet, and 0 excepts none. One taken value at any level
        // refuses the record at all levels.
        isTaken |= field.formula.empty() && IsTaken(*level, field, part.values[field.name], 0);
      }
    }
    RecID record = 0;
    ASSERT_EQ(CodeOf([&] { record = real.AddRecord(); }), isTaken ? kTaken : 0);
    if (isTaken) return;
    RecID above = 0;
    for (ModelObject* const level : Chain(object)) {
      Object& table = Real(*level);
      RecID made = 0;
      for (const RecID other : Records(table.GetAllRecords().get())) {
        // AddRecord returns only the number in the object itself. At the levels above, the new
        // part is the record that the model doesn't know yet.
        if (!level->records.count(other)) made = other;
      }
      ASSERT_NE(made, 0u);
      // Works because the chain runs from the root: the part made one level up is known by now,
      // and the root itself gets 0.
      parts[level].part = above;
      level->records[made] = parts[level];
      above = made;
    }
    ASSERT_EQ(record, above);
  }

  // Makes a random record current in the database and returns its number, or 0 without moving when
  // there is none.
  RecID GoToAny(ModelObject& object) {
    if (object.records.empty()) return 0;
    auto entry = object.records.begin();
    std::advance(entry, Pick(static_cast<u32>(object.records.size())));
    EXPECT_TRUE(Real(object).GoToRecord(entry->first));
    return entry->first;
  }

  void UpdateRecord(ModelObject& object) {
    const RecID record = GoToAny(object);
    if (record == 0) return;
    std::vector<Edit> edits = SetRandomValues(object, 30);
    bool isTaken = false;
    for (const Edit& edit : edits) {
      const RecID part = PartIn(object, record, *edit.level);
      // An edit at a level where the record has no part has nowhere to go, so it can't collide and
      // isn't taken into the model.
      isTaken |= part != 0 && IsTaken(*edit.level, *edit.field, edit.value, part);
    }
    // The calculated fields follow what isn't stored yet.
    if (!isTaken) {
      // The model gets the edits before the database stores them, since calculated fields are
      // compared while the record is still being edited. After a collision the model keeps its old
      // values.
      for (const Edit& edit : edits) {
        const RecID part = PartIn(object, record, *edit.level);
        if (part != 0) edit.level->records.at(part).values[edit.field->name] = edit.value;
      }
      for (ModelObject* const level : Chain(object)) {
        for (const ModelField& field : level->fields) {
          // The root part is 0 as soon as one part on the way up is missing, so only records with
          // all their parts are compared here.
          if (field.formula.empty() || PartIn(object, record, *Chain(object)[0]) == 0) continue;
          ASSERT_EQ(Real(Real(object), field).GetString(20)->View(),
                    ValueOf(object, record, *level, field))
              << object.name << "." << field.name << " = " << field.formula;
        }
      }
    }
    ASSERT_EQ(CodeOf([&] { Real(object).UpdateRecord(); }), isTaken ? kTaken : 0);
  }

  void DeleteRecord(ModelObject& object) {
    const RecID record = GoToAny(object);
    if (record == 0) return;
    std::set<Place> doomed;
    Collect(&object, record, doomed);
    // Both sides must agree on whether a link refuses; if one does, Remove leaves the model
    // unchanged.
    ASSERT_EQ(Real(object).DeleteRecord(), Remove(doomed));
  }

  void Search(ModelObject& object) {
    ModelObject* const level = Chain(object)[Pick(static_cast<u32>(Chain(object).size()))];
    if (level->fields.empty()) return;
    const ModelField& field = OneOf(level->fields);
    // Less-than is tried for numbers only, calculated ones included.
    Search(object, level, field, RandomValue(field), field.type == kTypeLong && Pick(2) == 0);
  }

  void Search(ModelObject& object, ModelObject* level, const ModelField& field,
              const std::string& value, bool findsLess) {
    const SQL_Condition node(findsLess ? SQL_Condition::kLess : SQL_Condition::kEqual,
                             &Real(Real(object), field), value.c_str());
    std::vector<RecID> expected;
    for (const auto& entry : object.records) {
      // A record without a part at this level has no value to compare, so it isn't expected even
      // when the field's blank would match.
      if (PartIn(object, entry.first, *level) == 0) continue;
      const std::string held = ValueOf(object, entry.first, *level, field);
      // NULL is found neither by equality nor by less-than, although atoi would make it 0.
      if (field.isNullable && held == "-") continue;
      const bool isFound =
          findsLess ? std::atoi(held.c_str()) < std::atoi(value.c_str()) : held == value;
      if (isFound) expected.push_back(entry.first);
    }
    ASSERT_EQ(Records(Real(object).FindByCondition(&node).get()), expected)
        << object.name << "." << field.name << (findsLess ? " < " : " = ") << value << " formula "
        << field.formula;
  }

  // What isn't stored yet must not get into an index that a search builds.
  void SearchWhileEditing(ModelObject& object) {
    if (GoToAny(object) == 0) return;
    // The edits are dropped on purpose. The model keeps the stored values, so an index that took
    // up an edit gives a wrong result in the searches below.
    SetRandomValues(object, 40);
    for (int i = 0; i < 3; ++i) Search(AnyObject());
    // Leaves the edited record without an UpdateRecord. The searches that follow must still match
    // the stored values.
    for (const auto& other : objects) Real(*other).GoToRecord(0);
    for (int i = 0; i < 3; ++i) Search(object);
  }

  void Sort(ModelObject& object) {
    ModelObject* const level = Chain(object)[Pick(static_cast<u32>(Chain(object).size()))];
    if (level->fields.empty() || object.records.empty()) return;
    const ModelField& field = OneOf(level->fields);
    if (field.type != kTypeLong) return;
    const bool ascending = Pick(2) == 0;
    const auto sorted = SortRecords(Real(object), Real(object).GetAllRecords(),
                                    {{&Real(Real(object), field), ascending}});
    ASSERT_NE(sorted, nullptr);
    std::vector<i32> values, expected;
    for (const RecID record : sorted->Items()) {
      // Records without a part here may come anywhere in the order; the count at the end makes
      // sure that they aren't lost.
      if (PartIn(object, record, *level) == 0) continue;
      const std::string value = ValueOf(object, record, *level, field);
      // No value in this test is negative, so -1 puts NULL before every number when ascending and
      // after them when descending.
      values.push_back(value == "-" ? -1 : std::atoi(value.c_str()));
    }
    // Only the values are compared, so records with equal values may come in either order.
    expected = values;
    std::sort(expected.begin(), expected.end());
    if (!ascending) std::reverse(expected.begin(), expected.end());
    ASSERT_EQ(values, expected) << object.name << "." << field.name << " " << field.formula;
    ASSERT_EQ(sorted->Count(), object.records.size());
  }

  void DeleteAllRecords(ModelObject& object) {
    std::set<ModelObject*> emptied{&object};
    // Adds the objects derived from an emptied one, level by level, until a pass finds no more.
    // Those of kNoInheritance stay out, as their records live on without the part.
    for (size_t size = 0; size != emptied.size();) {
      size = emptied.size();
      for (const auto& other : objects) {
        if (other->kind != OBL_BaseObject::kNoInheritance && emptied.count(other->parent))
          emptied.insert(other.get());
      }
    }
    std::set<Place> doomed;
    for (ModelObject* const other : emptied) {
      for (const auto& entry : other->records) doomed.insert({other, entry.first});
    }
    bool isAllowed = true;
    ForEachPointer([&](Place from, const ModelField& field, Place to, std::string&) {
      // Pointers within one object don't refuse, as both ends go. One between two objects does,
      // even if both would be emptied.
      const bool isInside = from.first == to.first;
      if (field.control == OBL_Link::kRestrict && emptied.count(to.first) && !isInside)
        isAllowed = false;
    });
    // Remove is left out after a refusal, so the model keeps all its records, as the database
    // should when it reports 551.
    if (isAllowed) Remove(doomed);
    ASSERT_EQ(CodeOf([&] { Real(object).DeleteAllRecords(); }), isAllowed ? 0 : 551) << object.name;
  }

  // ---- The schema

  void CreateObject() {
    auto made = std::make_unique<ModelObject>();
    made->name = NewName('T');
    if (!objects.empty() && Pick(3) != 0) made->parent = &AnyObject();
    // No more than three levels; a fourth becomes a root instead.
    if (made->parent && Chain(*made).size() > 3) made->parent = nullptr;
    if (made->parent) {
      // The first child decides for all that follow. Once an object has lost all its children, the
      // next one decides anew.
      if (ChildrenOf(*made->parent).empty()) made->parent->childKind = static_cast<Kind>(Pick(3));
      made->kind = made->parent->childKind;
    }
    ASSERT_NE(database->CreateBaseObject(made->name.c_str(),
                                         made->parent ? &Real(*made->parent) : nullptr, made->kind),
              nullptr);
    // Goes into the list only when the database has the object, since any step may pick it from
    // there.
    objects.push_back(std::move(made));
    for (int i = 0; i < 3; ++i) CreateField(*objects.back());
  }

  void CreateField(ModelObject& object) {
    static constexpr u8 kTypes[] = {kTypeLong, kTypeLong,    kTypeString,
                                    kTypeText, kTypeVarChar, kTypeObjectPtr};
    ModelField field;
    field.type = kTypes[Pick(6)];
    // The name is made even if an old one replaces it below, so lastName is the number of this
    // field when its formula is chosen.
    field.name = NewName('F');
    // Formulas may still wait for one of the old names.
    const bool hasOldName = !oldNames.empty() && Pick(3) == 0;
    if (hasOldName) field.name = OneOf(oldNames);
    // An old name may have been taken again already. The test goes over all objects, so a name
    // stands for one field in the whole model.
    if (std::any_of(objects.begin(), objects.end(),
                    [&](auto& other) { return other->Find(field.name); })) {
      return;
    }
    Object::FieldSettings settings;
    if (field.type == kTypeObjectPtr) {
      field.target = &AnyObject();
      field.control = Pick(2)       ? OBL_Link::kSetNull
                      : canRestrict ? OBL_Link::kRestrict
                                    : OBL_Link::kCascade;
      settings.target = &Real(*field.target);
      settings.control = field.control;
    } else if (field.type == kTypeLong && !hasOldName && Pick(2) == 0) {
      field.formula = RandomFormula(object, lastName);
      settings.methodText = field.formula.c_str();
    }
    FBL_BaseField* real = nullptr;
    const i32 error =
        CodeOf([&] { real = Real(object).CreateField(field.name.c_str(), field.type, settings); });
    if (error != 0) {
      // The parser may turn a formula down; the model then doesn't get the field. No other error
      // is accepted.
      ASSERT_EQ(error, kErrorParser);
      return;
    }
    ASSERT_NE(real, nullptr);
    // Records made before the field read as blank in it.
    for (auto& entry : object.records) entry.second.values[field.name] = field.Blank();
    object.fields.push_back(field);
  }

  // Over fields that may be there, may have been, or may come, but never over formulas made later.
  std::string RandomFormula(ModelObject& object, int before) {
    std::vector<std::string> names;
    for (ModelObject* const level : Chain(object)) {
      for (const ModelField& field : level->fields) {
        // Stored fields may always be used, formulas only with a lower number: F9 may use F5, but
        // F5 never F9. The index 1 skips the letter.
        if (field.formula.empty() || std::atoi(&field.name[1]) < before)
          names.push_back(field.name);
      }
    }
    // The first name given out is T1, so there is never a field F1 and this formula has an unknown
    // name.
    if (names.empty()) return "F1";
    return OneOf(names) + (Pick(2) ? "+" + OneOf(names) : "");
  }

  void ChangeField(ModelObject& object) {
    if (object.fields.empty()) return;
    const u32 position = Pick(static_cast<u32>(object.fields.size()));
    ModelField& field = object.fields[position];
    Object& real = Real(object);
    FBL_BaseField& realField = Real(real, field);
    const auto replace = [&](const std::string& from, const std::string& to) {
      for (auto& entry : object.records) {
        if (entry.second.values[field.name] == from) entry.second.values[field.name] = to;
      }
    };
    switch (Pick(7)) {
      case 0:
        real.DeleteField(&realField);
        // The name is noted and the values are erased before the field itself, because the
        // reference points into the list that shrinks.
        oldNames.push_back(field.name);
        for (auto& entry : object.records) entry.second.values.erase(field.name);
        object.fields.erase(object.fields.begin() + position);
        break;
      case 1: {
        const std::string name = NewName('F');
        if (!field.formula.empty()) break;
        realField.SetName(name.c_str(), true);
        // Values are kept by field name, so they move to the new key while field.name still has
        // the old one.
        for (auto& entry : object.records) {
          entry.second.values[name] = entry.second.values[field.name];
          entry.second.values.erase(field.name);
        }
        // Formulas that use the old name aren't rewritten. They sum to 0 until another field takes
        // that name.
        oldNames.push_back(field.name);
        field.name = name;
        break;
      }
      case 2:
        if (field.formula.empty()) break;
        // The field's own number is the limit, so a changed formula also reaches back only to
        // older ones.
        field.formula = RandomFormula(object, std::atoi(&field.name[1]));
        CodeOf([&] { realField.SetMethodText(field.formula.c_str(), true, true); });
        break;
      case 3: {
        if (!field.formula.empty() || field.type == kTypeText || field.type == kTypeObjectPtr)
          break;
        const bool hasDuplicates = HasDuplicates(object, field);
        // Duplicates already stored make the database refuse the flag, and the field stays as it
        // was.
        ASSERT_EQ(CodeOf([&] { realField.SetFlag(kUnique, true); }),
                  hasDuplicates && !field.isUnique ? kTaken : 0);
        if (!hasDuplicates) field.isUnique = true;
        break;
      }
      case 4:
        realField.ClearFlag(kUnique, true);
        field.isUnique = false;
        break;
      case 5:
        // Unique fields are left out: several NULLs are allowed there, but as zeros they would be
        // duplicates.
        if (!field.formula.empty() || field.type != kTypeLong || field.isUnique) break;
        if (field.isNullable) {
          realField.ClearFlag(kNullable, true);
          // Without the flag each NULL becomes 0. The other way round nothing changes: a stored 0
          // stays 0 and doesn't turn into NULL.
          replace("-", "0");
        } else {
          realField.SetFlag(kNullable, true);
        }
        field.isNullable = !field.isNullable;
        break;
      case 6:
        ChangeType(object, field);
        break;
    }
  }

  void ChangeType(ModelObject& object, ModelField& field) {
    if (!field.formula.empty() || field.type == kTypeObjectPtr || field.isNullable) return;
    static constexpr u8 kTypes[] = {kTypeLong, kTypeString, kTypeVarChar, kTypeText};
    const u8 type = kTypes[Pick(4)];
    if (type == kTypeText && field.isUnique) return;
    ModelField changed = field;
    changed.type = type;
    // Kept for the case that the change is refused, since the values are converted in place to see
    // whether they collide.
    const auto before = object.records;
    for (auto& entry : object.records) {
      std::string& value = entry.second.values[field.name];
      // Texts of any length are no numbers.
      if (type == kTypeLong) {
        // "12" becomes 12, while "w7" and an empty text become 0. From kTypeText even "12" becomes
        // 0.
        value = std::to_string(field.type == kTypeText ? 0 : std::atoi(value.c_str()));
      }
    }
    // Asked after the conversion: "w3" and "w8" differ as texts but are both 0 as numbers.
    const bool isRefused = field.isUnique && HasDuplicates(object, changed);
    Object& real = Real(object);
    ASSERT_EQ(CodeOf([&] { real.ChangeFieldType(&Real(real, field), type, 0); }),
              isRefused ? kTaken : 0);
    if (isRefused) {
      object.records = before;
    } else {
      field = changed;
    }
  }

  void DropObject(ModelObject& object) {
    // An object with derived ones stays. At least three objects are left, so there is always one
    // for the next step to pick.
    if (!ChildrenOf(object).empty() || objects.size() < 4) return;
    for (const auto& other : objects) {
      for (ModelField& field : other->fields) {
        if (field.target == &object && field.control == OBL_Link::kRestrict) {
          // Dropping an object isn't refused by links to it, so for the model they only clear
          // their pointers.
          field.control = OBL_Link::kSetNull;
        }
      }
    }
    std::set<Place> doomed;
    for (const auto& entry : object.records) doomed.insert({&object, entry.first});
    // Must come before the targets are set to null, as ForEachPointer passes over fields without a
    // target and would leave their pointers standing.
    Remove(doomed);
    // Needs the model's name for the look-up, so the model's object is erased last.
    Real(object).Drop();
    for (const auto& other : objects) {
      for (ModelField& field : other->fields) {
        if (field.target == &object) field.target = nullptr;
      }
    }
    std::erase_if(objects, [&](const auto& other) { return other.get() == &object; });
  }

  void ChangeKeys(ModelObject& object) {
    if (Pick(2) == 0) {
      const std::string key = Pick(3) ? NewName('k') : "";
      database->ChangeEncryption(Key(databaseKey), Key(key));
      databaseKey = key;
    } else if (const std::string old = object.key.empty() ? databaseKey : object.key;
               !databaseKey.empty() || object.key.empty()) {
      // From now on the object has a key of its own, which ReopenAll must hand over again.
      object.key = NewName('k');
      Real(object).GetKeys().ChangeKey(Key(old), Key(object.key));
    }
  }

  void ReopenAll() {
    Reopen(databaseKey);
    for (const auto& object : objects) {
      // Opening takes the database's key only. Objects with their own key get it here, before a
      // step reads their records.
      if (!object->key.empty()) Real(*object).GetKeys().UseKey(Key(object->key));
    }
  }

  void Compare() {
    for (const auto& object : objects) {
      Object& real = Real(*object);
      std::vector<RecID> records;
      for (const auto& entry : object->records) records.push_back(entry.first);
      // The same records must exist on both sides before their values are compared, in ascending
      // order as the model's map gives them.
      ASSERT_EQ(Records(real.GetAllRecords().get()), records) << object->name;
      for (const RecID record : records) {
        ASSERT_TRUE(real.GoToRecord(record));
        for (ModelObject* const level : Chain(*object)) {
          for (const ModelField& field : level->fields) {
            const auto text = Real(real, field).GetString(1000);
            // No text and an empty text both read as "-", as in the model.
            ASSERT_EQ(text && !text->IsEmpty() ? std::string(text->View()) : "-",
                      ValueOf(*object, record, *level, field))
                << object->name << " " << record << ": " << level->name << "." << field.name
                << " = " << field.formula;
          }
        }
      }
    }
    FBL_String report;
    // Equal values don't prove that the files agree with each other, so the database checks itself
    // as well.
    ASSERT_TRUE(database->Diagnose(report, true)) << report.CString();
  }

  std::mt19937 random;
  bool canRestrict;
  std::vector<std::unique_ptr<ModelObject>> objects;
  std::string databaseKey;
  int lastName = 0;
  std::vector<std::string> oldNames;  // of fields that are gone
};

TEST_P(ObjectRandomTest, FollowsAModel) {
  for (int i = 0; i < 4; ++i) CreateObject();
  // A failed ASSERT only leaves the method that it stands in, so the loop has to ask. Going on
  // with a model that has drifted away would only report errors that follow from the first.
  for (int step = 1; step <= 1200 && !HasFatalFailure(); ++step) {
    SCOPED_TRACE("step " + std::to_string(step));
    // Out of 1000: 300 additions stand against 60 single deletions, so the objects fill up.
    // Emptying a whole object has 3, about four times in a run.
    const u32 choice = Pick(1000);
    ModelObject& object = AnyObject();
    if (choice < 300) {
      AddRecord(object);
    } else if (choice < 500) {
      UpdateRecord(object);
    } else if (choice < 560) {
      DeleteRecord(object);
    } else if (choice < 563) {
      DeleteAllRecords(object);
    } else if (choice < 750) {
      Search(object);
    } else if (choice < 780) {
      Sort(object);
    } else if (choice < 810) {
      SearchWhileEditing(object);
    } else if (choice < 845) {
      CreateField(object);
    } else if (choice < 945) {
      ChangeField(object);
    } else if (choice < 955) {
      CreateObject();
    } else if (choice < 963) {
      DropObject(object);
    } else if (choice < 970) {
      const std::string name = NewName('T');
      // The look-up goes by the old name, so the model is renamed after the database.
      Real(object).SetName(name.c_str());
      object.name = name;
    } else if (choice < 977) {
      ChangeKeys(object);
    } else if (choice < 985) {
      ReopenAll();
    } else {
      Compare();
    }
  }
  // Whatever the last steps did is compared once more as it was stored, not as it stood in memory.
  ReopenAll();
  Compare();
}

INSTANTIATE_TEST_SUITE_P(Seeds, ObjectRandomTest, testing::Values(2, 124));

}  // namespace
