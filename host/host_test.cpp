/*
 * Drives the host through its public handles, as a script would, and checks what comes back from a
 * small plug-in. Tests on WithAccounts get a new host with test_plugin loaded before the body
 * runs; once the body's local handles are gone, the fixture fails the test if an object or string
 * is left. The plain Host tests make their own hosts, as there may be one at a time and they need
 * other settings or a host that ends midway. Many expected texts are put together by the plug-in,
 * so they tell which of its functions ran and with which arguments.
 */
#include "host/host.h"

#include <gtest/gtest.h>

#include "host/host_fixture.h"

namespace {

using host::Object;
using host::UsageError;
using host::Value;

class WithAccounts : public HostTest {
 protected:
  void SetUp() override { host.Load("test_plugin"); }
};

TEST_F(WithAccounts, ReadsAndWritesFieldsInPlace) {
  Object account = host.New("Account");
  EXPECT_EQ(account.Get("Owner").AsString(), "");
  account.Set("Owner", "Ann");
  account.Set("owner", "Bob");
  account.Set("Rate", 0.25);
  account.Set("Balance", 3);
  account.Set("IsOpen", true);
  // The temporary handle ends with this line, so the field must hold a reference of its own.
  // Setting nil further down must give it back, or TearDown would find a Savings left.
  account.Set("Partner", host.New("Savings"));
  EXPECT_EQ(account.Get("Owner").AsString(), "Bob");
  EXPECT_EQ(account.Get("Rate").AsDouble(), 0.25);
  EXPECT_EQ(account.Get("Balance").AsDouble(), 3.0);
  EXPECT_TRUE(account.Get("IsOpen").AsBoolean());
  // A Boolean stored wider than one byte would have overwritten this value.
  EXPECT_EQ(account.Get("Check").AsInteger(), 77);  // the byte beside IsOpen
  EXPECT_EQ(account.Get("Partner").AsObject().ClassName(), "Savings");
  account.Set("Partner", nullptr);
  EXPECT_TRUE(account.Get("Partner").IsNil());
}

TEST_F(WithAccounts, CallsAccessorFunctions) {
  Object account = host.New("Account", "Ann");
  EXPECT_TRUE(account.Get("HasOwner").AsBoolean());
  account.Set("Number", 5);
  // 50 comes back for the 5 that was set, so accessor functions must have run; a plain field would
  // give 5.
  EXPECT_EQ(account.Get("Number").AsInteger(), 50);
  EXPECT_THROW(account.Set("Check", 1), UsageError);
  EXPECT_THROW(account.Set("Number", "five"), UsageError);
  EXPECT_THROW(account.Get("Colour"), UsageError);
}

TEST_F(WithAccounts, ChoosesTheOverloadThatFitsBest) {
  Object account = host.New("Account");
  Object savings = host.New("Savings");
  // The amounts are passed on as a pack, so that their number and types alone decide which
  // overload is chosen.
  auto pay = [](const Object& who, auto... amount) {
    return who.Call("pay", amount...).AsString();
  };
  EXPECT_EQ(pay(account, 7), "Integer 7");
  EXPECT_EQ(pay(account, 7.5), "Double 750 urgent");  // by default
  // A second argument rules out the Integer overload, so 7 is converted and arrives as a Double:
  // 700 in the text, not 7.
  EXPECT_EQ(pay(account, 7, false), "Double 700");
  EXPECT_EQ(pay(account, "7"), "String 7");
  EXPECT_EQ(pay(account, ""), "String ");
  // Both lengths are given because a literal would end at its zero byte: 7 characters of "String "
  // and the 3 passed make 10.
  EXPECT_EQ(pay(account, std::string("a\0b", 3)), std::string("String a\0b", 10));
  EXPECT_EQ(pay(account, host.New("Account", "Ann")), "Account Ann");
  // A nil handle still has its class, and that is enough to choose the Account overload.
  EXPECT_EQ(pay(account, host.Nil("Account")), "Account nil");
  EXPECT_EQ(pay(account, host::StringArray{"a", "", "c"}), "Array a  c");
  EXPECT_EQ(pay(account, host::StringArray{}), "Array");
  // Account has no overload for a Savings, so the object goes to the one for its ancestor. Called
  // on a Savings, the nearer overload wins; a plain Account there falls back to the inherited one.
  EXPECT_EQ(pay(account, savings), "Account ");
  EXPECT_EQ(pay(savings, savings), "Savings");
  EXPECT_EQ(pay(savings, account), "Account ");
  EXPECT_EQ(pay(savings, 7), "Integer 7");
  EXPECT_THROW(pay(account), UsageError);
  // A Boolean isn't converted to a number or a String, and a MemoryBlock isn't an Account, so no
  // overload fits.
  EXPECT_THROW(pay(account, true), UsageError);
  EXPECT_THROW(pay(account, host.New("MemoryBlock", 1)), UsageError);
}

TEST_F(WithAccounts, AssignsToMethodCalls) {
  Object account = host.New("Account");
  // The assigned value comes last, after the method's own arguments: 2500.5 - 2000 leaves a
  // balance of 500.5, and reading with 10 gives 510.5.
  account.Assign("Limit", 2000, 2500.5);
  EXPECT_EQ(account.Get("Balance").AsDouble(), 500.5);
  EXPECT_EQ(account.Call("Limit", 10).AsDouble(), 510.5);
  EXPECT_THROW(account.Assign("FindPartner", nullptr), UsageError);
}

TEST_F(WithAccounts, RunsConstructors) {
  EXPECT_EQ(host.New("Account").Get("Number").AsInteger(), 1);
  EXPECT_EQ(host.New("Savings").Get("Interest").AsInteger(), 42);
  // A constructor with arguments runs instead of the others.
  EXPECT_EQ(host.New("Account", "Ann").Get("Number").AsInteger(), 0);
  EXPECT_THROW(host.New("Account", 1, 2), UsageError);
  EXPECT_THROW(host.New("Nobody"), UsageError);
}

TEST_F(WithAccounts, DestroysWhatNobodyRefersTo) {
  Object account = host.New("Account", "Ann");
  // Two handles now share one object. Dropping the first must not destroy it, so nothing is logged
  // yet and the report still counts the account and its owner's name.
  Object same = account;
  account = Object();
  EXPECT_EQ(host.TakeDebugOutput(), "");
  EXPECT_EQ(host.LeakReport(), "1 Account\n1 String\n");
  same = Object();
  EXPECT_EQ(host.TakeDebugOutput(), "closed\n");
  EXPECT_EQ(host.LeakReport(), "");
}

TEST_F(WithAccounts, RaisesExceptions) {
  Object account = host.New("Account");
  EXPECT_EQ(Raised([&] { account.Call("Fail"); }), "AccountException: refused");
  // The exception of the call before must have been cleared when it was thrown, or it would
  // surface here.
  EXPECT_EQ(Raised([&] { account.Call("FindPartner"); }), "nothing");
  // On a nil, the plug-in has its say, except where it has no code of its own.
  Object nobody = account.Call("FindPartner").AsObject();
  // The nil that came back keeps the class Account, so the method is found and the plug-in's code
  // runs with a nil instance. Owner is a plain field, so there the host itself raises, with an
  // empty message.
  EXPECT_EQ(Raised([&] { nobody.Call("FindPartner"); }), "NilObjectException: no account");
  EXPECT_EQ(Raised([&] { nobody.Get("Owner"); }), "NilObjectException: ");
  EXPECT_EQ(Raised([&] { Object().Call("Anything"); }), "NilObjectException: ");
  EXPECT_THROW(account.Call("GiveBadBoolean"), UsageError);
  EXPECT_EQ(account.Call("Pay", 1).AsString(), "Integer 1");
}

TEST_F(WithAccounts, HandlesEvents) {
  Object account = host.New("Account");
  EXPECT_EQ(account.Call("RaiseEvents").AsString(), "");
  account.On("Approve", [](const std::vector<Value>& arguments) {
    return arguments[0].AsString() == "why" && arguments[1].AsDouble() == 1.5 &&
           arguments[2].AsObject().IsA("Account");
  });
  account.On("name", [](auto&) { return "Ann"; });
  account.On("Factor", [](auto& arguments) { return arguments[0].AsInteger() + 0.5; });
  EXPECT_EQ(account.Call("RaiseEvents").AsString(), "yes Ann 45");
  // Handlers belong to one object, not to its class: another account still has none.
  EXPECT_EQ(host.New("Account").Call("RaiseEvents").AsString(), "");
  EXPECT_THROW(account.On("Nothing", nullptr), UsageError);

  // The exception has to pass through the plug-in twice, from Fail to this handler and from there
  // to RaiseEvents. The account is captured by reference, since a copied handle would keep the
  // object alive as long as its handler is set.
  account.On("Name", [&](auto&) { return account.Call("Fail"); });
  EXPECT_EQ(Raised([&] { account.Call("RaiseEvents"); }), "AccountException: refused");
  account.On("Name", [](auto&) { return 5; });
  EXPECT_THROW(account.Call("RaiseEvents"), UsageError);
}

TEST_F(WithAccounts, OffersItsOwnClasses) {
  Object block = host.New("MemoryBlock", 3);
  // 200 is above 127, so reading the byte as signed would give -56.
  block.Bytes()[0] = 200;
  EXPECT_EQ(block.Bytes().size(), 3u);
  EXPECT_EQ(block.Get("FirstByte").AsInteger(), 200);  // from the plug-in's extension
  EXPECT_EQ(Raised([&] { host.New("MemoryBlock", -1); }),
            "OutOfBoundsException: a MemoryBlock can't have a negative size");

  Object picture = host.New("Picture", 3, 2);
  // Three pixels of 3 bytes fill 9 bytes, padded to 12 a row. This is an ASSERT because the next
  // line writes to byte 45, which lies in the first row, behind the 40 bytes of the header.
  ASSERT_EQ(picture.Bytes().size(), 40u + 2 * 12);
  picture.Bytes()[45] = 9;
  Object copy = host.Call("CopyPicture", picture).AsObject();
  EXPECT_TRUE(std::ranges::equal(copy.Bytes(), picture.Bytes()));

  EXPECT_EQ(host.Call("DescribeHost", host.New("FolderItem", "/tmp/x")).AsString(),
            "55 built /tmp/x");
  int yields = 0;
  host.OnYield([&] { ++yields; });
  host.New("Account").Call("YieldTwice");
  EXPECT_EQ(yields, 2);
}

TEST_F(WithAccounts, ListsTheMembersOfAClass) {
  std::string members = host.Call("ListMembers", host.New("Savings")).AsString();
  // The list begins with what Savings adds itself; the inherited members follow. That is also why
  // Interest stands directly before Owner further down.
  EXPECT_EQ(members.substr(0, members.find('\n')), "Function Pay(other as Savings) as String");
  EXPECT_NE(members.find("\nSub YieldTwice()\n"), members.npos);
  EXPECT_NE(members.find("\nInterest As Integer (read-only)\nOwner As String\n"), members.npos);
}

TEST(Host, LoadsAPluginAnewEachTime) {
  for (int i = 0; i < 2; ++i) {
    host::Host host({.version = 3.5, .builtProgram = false});
    host.Load("test_plugin");
    EXPECT_EQ(host.Call("DescribeHost", nullptr).AsString(), "35 design nil");
    // The count would be 2 in the second round if the plug-in's variables had survived the first
    // host.
    EXPECT_EQ(host.Call("CountRegistrations").AsInteger(), 1);
  }
}

TEST(Host, ReportsWhatIsLeftBehind) {
  // Declared outside the block so that the handle outlives the host. The report names a String
  // too, because the FolderItem still holds its path.
  Object late;
  testing::internal::CaptureStderr();
  {
    host::Host host;
    late = host.New("FolderItem", "x");
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Left behind in the host:\n1 FolderItem\n1 String\n");
  // The last reference goes while no host is alive; the next host must still start with nothing
  // counted.
  late = Object();
  host::Host next;
  EXPECT_EQ(next.LeakReport(), "");
}

TEST(Host, CanLackServices) {
  host::Host host({.missingServices = {"RegisterPluginVersion", "PluginRegisterClass",
                                       "PluginRegisterClassExtension", "KeskGetKSVersion"}});
  host.Load("test_plugin");
  EXPECT_FALSE(host.HasClass("Account"));
  // Without the service the plug-in reports version 0. That failed lookup must not be remembered,
  // as the same function has to give 55 once the service is there.
  EXPECT_EQ(host.Call("DescribeHost", nullptr).AsString(), "0 built nil");
  host.SetServiceMissing("KeskGetKSVersion", false);
  EXPECT_EQ(host.Call("DescribeHost", nullptr).AsString(), "55 built nil");
}

TEST(Host, RefusesWhatIsNoPlugin) {
  host::Host host;
  EXPECT_THROW(host.Load("no such thing"), std::runtime_error);
  PluginClassRecord orphan = {.name = "Orphan", .superName = "Nobody"};
  EXPECT_THROW(host.RegisterClass(orphan), UsageError);
  // The declaration breaks off before its type, so it can't be parsed.
  PluginMethodRecord method = {Entry(+[] {}), nullptr, "Broken(a as"};
  PluginClassRecord broken = {.name = "Broken", .methods = &method, .methodCount = 1};
  EXPECT_THROW(host.RegisterClass(broken), UsageError);
  // A refused class must not stay behind half registered.
  EXPECT_FALSE(host.HasClass("Broken"));
}

}  // namespace
