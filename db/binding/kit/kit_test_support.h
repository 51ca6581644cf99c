// For tests of this layer: a folder for databases, and results as text.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "db/binding/kit/kit_database.h"
#include "db/kernel/object/object_test_support.h"
#include "db/kernel/storage/cache.h"
#include "platform/temporary_folder.h"

// Gives every test a temporary folder of its own and a database object that isn't open yet, so
// Create or Open has to come before SQL is run. Run passes a statement on, Fail turns what Run
// throws into its code, 0 when nothing is thrown, and Select reads a cursor into one text for each
// row.
class KitTest : public testing::Test {
 protected:
  explicit KitTest(const std::string& parentFolder = platform::GetTemporaryFolder())
      : ownFolder(parentFolder) {
    // A static's initializer runs once in a process, so the first fixture sets up the caches and
    // the list and later ones share them.
    static const bool isReady = [] {
      InitCaches(4 << 20);
      InitDatabaseList();
      return true;
    }();
    (void)isReady;
    database = std::make_unique<YDK_DataBase>();
  }

  std::string Path(const char* name = "test") const { return folder + "/" + name + ".ydb"; }
  void Create() { database->Create(Path().c_str(), 4096, 4, 0); }
  void Open(const char* name = "test") { database->Open(Path(name).c_str(), nullptr); }

  u32 Run(const std::string& sql, std::span<const std::string_view> binds = {}) {
    return database->ExecuteSqlCommand(sql.c_str(), binds);
  }
  i32 Fail(const std::string& sql, std::span<const std::string_view> binds = {}) {
    return CodeOf([&] { Run(sql, binds); });
  }

  // The rows of a SELECT, with a blank between the columns and "-" for NULL.
  std::vector<std::string> Select(const std::string& sql) {
    const auto cursor = database->OpenCursor(sql.c_str());
    OBL_Cursor& kernel = cursor->GetKernel();
    std::vector<std::string> rows;
    for (bool more = kernel.First(); more; more = kernel.Next()) {
      std::string row;
      for (u16 column = 1; column <= cursor->GetFieldCount(); ++column) {
        const auto text = cursor->GetField(column)->GetKernel()->GetString(1000);
        // Only a missing text becomes "-"; an empty one stays blank, which keeps the two apart.
        row += (column == 1 ? "" : " ") + std::string(text ? text->CString() : "-");
      }
      rows.push_back(row);
    }
    return rows;
  }

  const platform::TemporaryFolder ownFolder;
  const std::string folder = ownFolder.Path();
  // Declared last and so destroyed first, while the folder with its files still exists.
  std::unique_ptr<YDK_DataBase> database;
};

using Rows = std::vector<std::string>;
