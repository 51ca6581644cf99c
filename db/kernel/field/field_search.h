// Searches that are the same for every kind of field. What depends on the values is asked of the
// field.
#pragma once

#include <memory>

#include "db/kernel/field/base_field.h"

// One leaf of a condition, its negation left aside; null when the field's kind can't answer it.
std::unique_ptr<FBL_BitSet> FindByCondition(FBL_BaseField& field, const SQL_Condition* node);

std::unique_ptr<FBL_BitSet> FindNotNulls(FBL_BaseField& field);

// Runs the field's pending query, see query_parser.h, and clears it; null when there is none.
std::unique_ptr<FBL_BitSet> SearchByPendingQuery(FBL_BaseField& field);

// For records that change together: whether one that isn't among them holds the current value, or
// one that came before, whose keys stand in the set.
bool IsTakenBeside(FBL_BaseField& field, const FBL_BitSet& changing, FBL_KeySet& others);
