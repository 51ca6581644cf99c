// An open database, and what is said about it on the terminal.
#pragma once

#include <string>

#include "host/host.h"

namespace console {

class Database {
 public:
  // Makes the file if there is none. Throws std::runtime_error when it can't be opened.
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

  // The tables with the names of their fields, one a line.
  std::string Describe() const;

 private:
  void Select(const std::string& statement);
  std::string Execute(const std::string& command, const std::string& statement);
  void CheckError() const;

  host::Host& mHost;
  host::Object mDatabase;
};

}  // namespace console
