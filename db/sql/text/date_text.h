// Dates in texts that a program has written.
#pragma once

#include <string>

#include "db/kernel/field/base_field.h"

inline bool IsDate(const FBL_BaseField& field) {
  return field.GetTypeCode() == kTypeDate || field.GetTypeCode() == kTypeDateTime;
}

// As SetFromText, but a year of more than two digits is meant as it stands. People's short years
// get a century, which would turn a blank date, 00/00/0000, into one of the year 2000.
void SetDateFromText(FBL_BaseField& field, const std::string& text);
