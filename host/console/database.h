// An open database, and what is said about it on the terminal.
#pragma once

#include <string>

#include "host/host.h"

namespace console {

class Database {
 public:
  // Throws std::runtime_error when the file can't be opened. If there is none, the first statement
  // that creates something makes it.
  Database(host::Host& host, const std::string& path);
  ~Database();
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  // Runs a statement. Prints what a SELECT finds; of other statements it returns what they have
  // done, in words. Throws std::runtime_error with the number and the text of an error.
  std::string Run(const std::string& statement);

  // What has been changed is on the disk when this returns, or it throws.
  void Flush();
  void Close();

  // The tables with the names of their fields, one a line. Or that there is no database yet.
  std::string Describe() const;

 private:
  // What the first statement does.
  std::string Create(const std::string& statement);
  void Select(const std::string& statement);
  std::string Execute(const std::string& command, const std::string& statement);
  void CheckError() const;

  host::Host& mHost;
  const std::string mPath;
  host::Object mDatabase;  // nil as long as there is no file
};

}  // namespace console
