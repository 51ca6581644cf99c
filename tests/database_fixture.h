// For tests of the database plug-in: opens it as a script would, and shows results as text.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/host_fixture.h"
#include "platform/temporary_folder.h"

using Rows = std::vector<std::string>;

// An engine that is started, and a folder for files. Each test loads the plug-in anew. Keep it to a
// dozen in one program: under the emulator, a checked build failed at the seventeenth load.
class DatabaseTest : public HostTest {
 protected:
  DatabaseTest() {
    host.Load("Y4KS");
    host.Call("YolvaneInit", 4 << 20);
  }

  void TearDown() override {
    host.Call("YolvaneShutDown");
    HostTest::TearDown();
  }

  host::Object File(const std::string& name) { return host.New("FolderItem", folder + "/" + name); }

  host::Object NewDatabase(const std::string& name = "test.ydb") {
    host::Object database = host.New("YDataBase");
    EXPECT_TRUE(database.Call("Create", File(name), 4, 4096).AsBoolean()) << Error(database);
    return database;
  }

  static std::string Error(const host::Object& database) {
    return std::to_string(database.Get("ErrNumber").AsInteger()) + " " +
           database.Get("ErrString").AsString();
  }

  // The rows, with a blank between the columns.
  static Rows Read(const host::Object& cursor) {
    Rows rows;
    for (bool more = cursor.Call("FirstRecord").AsBoolean(); more;
         more = cursor.Call("NextRecord").AsBoolean()) {
      std::string row;
      for (int column = 1; column <= cursor.Get("FieldCount").AsInteger(); ++column) {
        const host::Object field = cursor.Call("Field", column).AsObject();
        row += (column == 1 ? "" : " ") + field.Call("GetString").AsString();
      }
      rows.push_back(row);
    }
    return rows;
  }

  static Rows Select(const host::Object& database, const std::string& sql) {
    return Read(database.Call("SqlSelect", sql).AsObject());
  }

  const platform::TemporaryFolder ownFolder;
  const std::string folder = ownFolder.Path();
};
