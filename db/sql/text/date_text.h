// Dates and times in texts that a program has written.
#pragma once

#include <string>

#include "db/kernel/field/base_field.h"

// As SetFromText, but a year of more than two digits is meant as it stands. People's short years
// get a century, which would turn a blank date, 00/00/0000, into one of the year 2000. A database
// without separators has zero bytes in their places.
void SetDateFromText(FBL_BaseField& field, std::string text);
