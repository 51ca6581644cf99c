// The functions of formulas that make texts of texts. Characters are bytes and positions count from
// 1; a blank is the space character alone, and only ASCII letters have a case.
#pragma once

#include "db/sql/formula/text_function_item.h"

extern const OBL_TextFunction kLower;
extern const OBL_TextFunction kUpper;
extern const OBL_TextFunction kReverse;

// Without the blanks at the front, at the end, at both.
extern const OBL_TextFunction kLTrim;
extern const OBL_TextFunction kRTrim;
extern const OBL_TextFunction kTrim;

// (text, count), (text, count) and (text, position [, count]).
extern const OBL_TextFunction kLeft;
extern const OBL_TextFunction kRight;
extern const OBL_TextFunction kSubStr;

// (text, set): the leading characters that are in the set, or that aren't; the text without them.
extern const OBL_TextFunction kHeadWithin;
extern const OBL_TextFunction kHeadOutside;
extern const OBL_TextFunction kTailWithin;
extern const OBL_TextFunction kTailOutside;

// (text, length, fill): filled up to a length in front or behind; never shortened.
extern const OBL_TextFunction kLPad;
extern const OBL_TextFunction kRPad;

extern const OBL_TextFunction kSpace;   // (count)
extern const OBL_TextFunction kRepeat;  // (text, count)
extern const OBL_TextFunction kConcat;  // (text, ...)

extern const OBL_TextFunction kReplace;  // (text, search, replacement): every occurrence

// (text, position, count, new text). Read into a buffer, the new text is written over at most count
// characters. As a string object it is cut to count characters and put before those at the
// position; without such a position the result is empty.
extern const OBL_TextFunction kInsert;
