/*
 * Runs the plug-in side against small fake hosts, without a real one. KeskPluginMain is given
 * first a resolver that knows nothing, then one that knows a little, and the wrappers are called
 * in between to see that they stay harmless. The state is global and addresses stay remembered, so
 * the order of steps within the first test matters.
 */
#include "glue/host_services.h"

#include <gtest/gtest.h>

#include <cstring>

#include "glue/plugin_main.h"

namespace {

// A host that learns to tell its version only later.
bool isVersionOffered = false;
int announcedVersion = 0;
// Counts calls of RegisterPlugin, which KeskPluginMain makes whether or not the host has any
// services.
int registrations = 0;

double Version() {
  return 4.5;
}
void Announce(std::int32_t version) {
  announcedVersion = version;
}

void* Resolve(const char* name) {
  if (isVersionOffered && std::strcmp(name, "KeskGetKSVersion") == 0) {
    return reinterpret_cast<void*>(Version);
  }
  if (std::strcmp(name, "RegisterPluginVersion") == 0) return reinterpret_cast<void*>(Announce);
  return nullptr;
}

void* ResolveNothing(const char*) {
  return nullptr;
}

}  // namespace

// Outside the unnamed namespace because KeskPluginMain links to it. The record is static since a
// host may keep pointers into it.
void RegisterPlugin() {
  ++registrations;
  static PluginClassRecord record = {.name = "Anything"};
  PluginRegisterClass(&record);
}

namespace {

TEST(HostServices, DoNothingWhileTheHostLacksThem) {
  KeskPluginMain(ResolveNothing);
  EXPECT_EQ(announcedVersion, 0);
  KeskPluginMain(Resolve);
  EXPECT_EQ(announcedVersion, 5);
  EXPECT_EQ(registrations, 2);

  // This lookup fails and must not be remembered, or the call at the end couldn't give 4.5.
  EXPECT_EQ(KeskGetKSVersion(), 0.0);
  EXPECT_EQ(KeskBuildString("a", 1), nullptr);
  EXPECT_EQ(PluginNewInstance("RuntimeException"), nullptr);
  RaiseHostException("RuntimeException", "text");
  KeskUnlockString(nullptr);
  PluginEventRecord event = {"Happened"};
  EXPECT_EQ(GetEventInstance(nullptr, &event), nullptr);
  HostFunction function = nullptr;
  HostString* declaration = nullptr;
  EXPECT_FALSE(KeskGetClassMethod(nullptr, 0, &function, &declaration));

  isVersionOffered = true;
  EXPECT_EQ(KeskGetKSVersion(), 4.5);
}

TEST(HostObjects, AreReadInPlace) {
  EXPECT_EQ(HostStringLength(nullptr), 0);
  EXPECT_STREQ(HostStringText(nullptr), "");
  // The text follows a length byte, so HostStringText has to skip the \3 to give "abc".
  char buffer[] = "\3abc";
  HostString string = {1, buffer, 3, 3, 0};
  EXPECT_EQ(HostStringLength(&string), 3);
  EXPECT_STREQ(HostStringText(&string), "abc");

  struct {
    HostObject head;
    int data[2];
  } instance = {{}, {7, 8}};
  // The offset skips the head and one int, so the data starts at the second element, 8, and not at
  // 7.
  PluginClassRecord derived = {.name = "Derived", .dataOffset = sizeof(HostObject) + sizeof(int)};
  EXPECT_EQ(*InstanceData<int>(&instance.head, derived), 8);
}

}  // namespace
