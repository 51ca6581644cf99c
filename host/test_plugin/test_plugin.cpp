// A plug-in for the host's own tests: the class Account, with a member for each way in which
// scripts and plug-ins talk to each other.

#include <cstring>
#include <iterator>
#include <string>

#include "glue/host_services.h"
#include "glue/plugin_main.h"

namespace {

struct AccountData {
  HostString* owner;
  HostObject* partner;
  std::int32_t number;
  float rate;
  double balance;
  std::uint8_t isOpen;
  std::uint8_t afterIsOpen;  // must stay as it is when isOpen is written
};

extern PluginClassRecord accountClass;

AccountData& Account(HostObject* instance) {
  return *InstanceData<AccountData>(instance, accountClass);
}

HostString* NewString(const std::string& text) {
  return KeskBuildString(text.data(), static_cast<std::int32_t>(text.size()));
}

std::string Text(const HostString* string) {
  return {HostStringText(string), static_cast<std::size_t>(HostStringLength(string))};
}

void ConstructAccount(HostObject* instance) {
  Account(instance).number = 1;
  Account(instance).afterIsOpen = 77;
}

void DestroyAccount(HostObject* instance) {
  KeskDebugOutput("closed\n");
  KeskLockObject(instance);  // as a careless plug-in might do
  KeskUnlockObject(instance);
  KeskUnlockString(Account(instance).owner);
  KeskUnlockObject(Account(instance).partner);
}

void ConstructFor(HostObject* instance, HostString* owner) {
  KeskLockString(owner);
  Account(instance).owner = owner;
}

// Property accessors.

std::int32_t GetCheck(HostObject* instance) {
  return Account(instance).afterIsOpen;
}

HostBoolean GetHasOwner(HostObject* instance) {
  return Account(instance).owner != nullptr;
}

void SetNumber(HostObject* instance, std::uint32_t, std::int32_t number) {
  Account(instance).number = number * 10;
}

PluginPropertyRecord accountProperties[] = {
    {.name = "Owner",
     .typeName = "String",
     .getter = kDirectField,
     .setter = kDirectField,
     .fieldOffset = offsetof(AccountData, owner)},
    {.name = "Partner",
     .typeName = "Account",
     .getter = kDirectField,
     .setter = kDirectField,
     .fieldOffset = offsetof(AccountData, partner)},
    {.name = "Number",
     .typeName = "Integer",
     .getter = kDirectField,
     .setter = Entry(SetNumber),
     .fieldOffset = offsetof(AccountData, number)},
    {.name = "Rate",
     .typeName = "Single",
     .getter = kDirectField,
     .setter = kDirectField,
     .fieldOffset = offsetof(AccountData, rate)},
    {.name = "Balance",
     .typeName = "Double",
     .getter = kDirectField,
     .setter = kDirectField,
     .fieldOffset = offsetof(AccountData, balance)},
    {.name = "IsOpen",
     .typeName = "Boolean",
     .getter = kDirectField,
     .setter = kDirectField,
     .fieldOffset = offsetof(AccountData, isOpen)},
    {.name = "Check", .typeName = "Integer", .getter = Entry(GetCheck)},
    {.name = "HasOwner", .typeName = "Boolean", .getter = Entry(GetHasOwner)},
};

// Methods. The overloads of Pay tell which of them was called.

HostString* PayInteger(HostObject*, std::int32_t amount) {
  return NewString("Integer " + std::to_string(amount));
}

HostString* PayDouble(HostObject*, double amount, HostBoolean isUrgent) {
  return NewString("Double " + std::to_string(static_cast<int>(amount * 100)) +
                   (isUrgent ? " urgent" : ""));
}

HostString* PayString(HostObject*, HostString* amount) {
  return NewString("String " + Text(amount));
}

HostString* PayAccount(HostObject*, HostObject* other) {
  return NewString("Account " + (other ? Text(Account(other).owner) : "nil"));
}

HostString* PayAll(HostObject*, HostArray* names) {
  std::string all = "Array";
  for (std::int32_t i = 0; i <= RuntimeUBound(names); ++i) {
    HostString* name = RuntimeDirectReadStringArray(names, i);
    all += " " + Text(name);
    KeskUnlockString(name);
  }
  return NewString(all);
}

double GetLimit(HostObject* instance, std::int32_t year) {
  return Account(instance).balance + year;
}

void SetLimit(HostObject* instance, std::int32_t year, double limit) {
  Account(instance).balance = limit - year;
}

HostObject* FindPartner(HostObject* instance) {
  if (!instance) {
    RaiseHostException("NilObjectException", "no account");
    return nullptr;
  }
  KeskLockObject(Account(instance).partner);
  return Account(instance).partner;
}

HostString* RaiseAfterMakingResult(HostObject*) {
  RaiseHostException("AccountException", "refused");
  return NewString("dropped by the host");
}

// Raises all events, and returns what the handlers gave.
extern PluginEventRecord accountEvents[3];

HostString* RaiseEvents(HostObject* instance) {
  using Approve = HostBoolean(HostObject*, HostString*, double, HostObject*);
  using Name = HostString*(HostObject*);
  using Factor = double(HostObject*, std::int32_t);
  std::string result;
  if (auto approve = reinterpret_cast<Approve*>(GetEventInstance(instance, &accountEvents[0]))) {
    HostString* reason = NewString("why");
    result += approve(instance, reason, 1.5, instance) ? "yes" : "no";
    KeskUnlockString(reason);
  }
  if (auto name = reinterpret_cast<Name*>(GetEventInstance(instance, &accountEvents[1]))) {
    HostString* given = name(instance);
    result += " " + Text(given);
    KeskUnlockString(given);
  }
  if (auto factor = reinterpret_cast<Factor*>(GetEventInstance(instance, &accountEvents[2]))) {
    result += " " + std::to_string(static_cast<int>(factor(instance, 4) * 10));
  }
  return NewString(result);
}

HostBoolean GiveBadBoolean(HostObject*) {
  return 0x100;
}

void YieldTwice(HostObject*) {
  KeskYieldToKS();
  KeskYieldToKS();
}

PluginEventRecord accountEvents[3] = {
    {"Approve(reason As String, amount As Double, payer As Account) As Boolean"},
    {"Name As String"},
    {"Factor(index As Integer) As Double"},
};

PluginMethodRecord accountMethods[] = {
    {Entry(ConstructFor), nullptr, "Account(owner as String)"},
    {Entry(PayInteger), nullptr, "Pay(amount as Integer) as String"},
    {Entry(PayDouble), nullptr, "Pay( amount as Double,isUrgent as Boolean = true ) as String"},
    {Entry(PayString), nullptr, "Pay(amount as string) As String"},
    {Entry(PayAccount), nullptr, "Pay(other as Account) as String"},
    {Entry(PayAll), nullptr, "Pay(names() as String) as String"},
    {Entry(GetLimit), Entry(SetLimit), "Limit(year as Integer) as Double"},
    {Entry(FindPartner), nullptr, "FindPartner() as Account"},
    {Entry(RaiseAfterMakingResult), nullptr, "Fail() as String"},
    {Entry(RaiseEvents), nullptr, "RaiseEvents() as String"},
    {Entry(GiveBadBoolean), nullptr, "GiveBadBoolean() as Boolean"},
    {Entry(YieldTwice), nullptr, "YieldTwice"},
};

PluginClassRecord accountClass = {.name = "Account",
                                  .dataSize = sizeof(AccountData),
                                  .constructor = ConstructAccount,
                                  .destructor = DestroyAccount,
                                  .properties = accountProperties,
                                  .propertyCount = std::size(accountProperties),
                                  .methods = accountMethods,
                                  .methodCount = std::size(accountMethods),
                                  .events = accountEvents,
                                  .eventCount = std::size(accountEvents)};

// A class derived from it with data and an overload of its own.

extern PluginClassRecord savingsClass;

void ConstructSavings(HostObject* instance) {
  // The account was constructed before.
  *InstanceData<std::int32_t>(instance, savingsClass) = Account(instance).number + 41;
}

std::int32_t GetInterest(HostObject* instance) {
  return *InstanceData<std::int32_t>(instance, savingsClass);
}

HostString* PaySavings(HostObject*, HostObject*) {
  return NewString("Savings");
}

PluginPropertyRecord savingsProperties[] = {
    {.name = "Interest", .typeName = "Integer", .getter = Entry(GetInterest)}};

PluginMethodRecord savingsMethods[] = {
    {Entry(PaySavings), nullptr, "Pay(other as Savings) as String"}};

PluginClassRecord savingsClass = {.name = "Savings",
                                  .superName = "Account",
                                  .dataSize = 4,
                                  .constructor = ConstructSavings,
                                  .properties = savingsProperties,
                                  .propertyCount = std::size(savingsProperties),
                                  .methods = savingsMethods,
                                  .methodCount = std::size(savingsMethods)};

PluginClassRecord exceptionClass = {.name = "AccountException", .superName = "RuntimeException"};

// An extension of the host's MemoryBlock.

std::int32_t GetFirstByte(HostObject* block) {
  return memoryBlockGetSize(block) > 0 ? *memoryBlockGetPtr(block) : -1;
}

PluginPropertyRecord blockProperties[] = {
    {.name = "FirstByte", .typeName = "Integer", .getter = Entry(GetFirstByte)}};

PluginClassRecord blockExtension = {.name = "MemoryBlock",
                                    .properties = blockProperties,
                                    .propertyCount = std::size(blockProperties)};

// Global functions.

// Copies a picture by way of its description, as a plug-in does that stores pictures.
HostObject* CopyPicture(HostObject* picture) {
  PictureDescription description;
  lockPictureDescription(picture, &description);
  std::uint32_t header[10];
  std::memcpy(header, description.bitmap, sizeof header);
  std::size_t rowSize = (header[1] * 24 + 31) / 32 * 4;
  std::size_t size = sizeof header + rowSize * header[2];
  void* copy = std::malloc(size);
  std::memcpy(copy, description.bitmap, size);
  unlockPictureDescription(picture);
  return KeskBuildPictureFromDIB(copy, 1);
}

HostString* DescribeHost(HostObject* folderItem) {
  HostString* path = KeskpathFromFolderItem(folderItem);
  return NewString(std::to_string(static_cast<int>(KeskGetKSVersion() * 10)) + " " +
                   (KeskinRuntime() ? "built" : "design") + " " +
                   (path ? StringGetCString(path) : "nil"));
}

int registrations = 0;

std::int32_t CountRegistrations() {
  return registrations;
}

// One member a line.
HostString* ListMembers(HostObject* object) {
  std::string list;
  for (std::int32_t i = 0; i < KeskCountClassMethods(object->hostClass); ++i) {
    HostFunction function = nullptr;
    HostString* declaration = nullptr;
    if (KeskGetClassMethod(object->hostClass, i, &function, &declaration) && function) {
      list += Text(declaration) + "\n";
    }
    KeskUnlockString(declaration);
  }
  for (std::int32_t i = 0; i < KeskCountClassProperties(object->hostClass); ++i) {
    HostFunction getter = nullptr, setter = nullptr;
    std::uint32_t parameter = 0;
    HostString* declaration = nullptr;
    if (KeskGetClassProperty(object->hostClass, i, &getter, &setter, &parameter, &declaration)) {
      list += Text(declaration) + (setter ? "\n" : " (read-only)\n");
    }
    KeskUnlockString(declaration);
  }
  return NewString(list);
}

PluginMethodRecord functions[] = {
    {Entry(CopyPicture), nullptr, "CopyPicture(picture as Picture) as Picture"},
    {Entry(DescribeHost), nullptr, "DescribeHost(folder as FolderItem) as String"},
    {Entry(CountRegistrations), nullptr, "CountRegistrations as Integer"},
    {Entry(ListMembers), nullptr, "ListMembers(object as Object) as String"},
};

}  // namespace

void RegisterPlugin() {
  ++registrations;
  PluginRegisterClass(&accountClass);
  PluginRegisterClass(&savingsClass);
  PluginRegisterClass(&exceptionClass);
  PluginRegisterClassExtension(&blockExtension);
  for (PluginMethodRecord& function : functions) PluginRegisterMethod(&function);
}
