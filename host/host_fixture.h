// For tests: a host that fails the test if anything that it counted was left behind.
#pragma once

#include <gtest/gtest.h>

#include "host/host.h"

class HostTest : public testing::Test {
 protected:
  // Anything that a test holds in local variables is gone by now.
  void TearDown() override { EXPECT_EQ(host.LeakReport(), ""); }

  host::Host host;
};

// Runs `action` and returns "Class: message" of the exception that it raises, or "nothing".
template <class Action>
std::string Raised(Action action) {
  try {
    action();
  } catch (const host::RaisedException& raised) {
    return raised.ClassName() + ": " + raised.Message();
  }
  return "nothing";
}
