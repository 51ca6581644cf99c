// A database as an XML document.
#pragma once

#include "db/sql/text/dump.h"

class OBL_DumpXML : public OBL_Dump {
 public:
  explicit OBL_DumpXML(const char* path) : OBL_Dump(path) {}
  void Dump(OBL_DataBase& database) override;
  void DumpStructure(OBL_BaseObject& object) override;

 private:
  void DumpDescription(OBL_DataBase& database);
  void DumpObject(OBL_BaseObject& object);
  void DumpField(FBL_BaseField& field);
  void DumpData(OBL_BaseObject& object);
  void DumpValue(FBL_BaseField& field);

  // An element around others.
  void Begin(std::string_view name);
  void Begin(std::string_view name, std::string_view nameAttribute);
  void End(std::string_view name);

  void DumpElement(std::string_view name, std::string_view text);
  // Written in decimal, the form that ToNumber of the reader turns back into a number.
  void DumpElement(std::string_view name, u32 number) { DumpElement(name, std::to_string(number)); }
  // One tab for each open level: at mLevel 2 the line starts with two tabs, at 0 nothing is added.
  // It belongs before the text of the line, as it appends.
  void Indent() { Text().append(mLevel, '\t'); }

  u16 mLevel = 0;
};
