// Searches that are the same for every kind of field. What depends on the values is asked of the
// field.
#pragma once

#include <memory>

#include "db/kernel/base/error.h"
#include "db/kernel/field/base_field.h"
#include "db/kernel/field/condition.h"

// One leaf of a condition, its negation left aside; null when the field's kind can't answer it.
std::unique_ptr<FBL_BitSet> FindByCondition(FBL_BaseField& field, const SQL_Condition* node);

// A whole condition, whose leaves findLeaf(node) answers. One that can't be answered counts for
// nothing.
template <class F>
std::unique_ptr<FBL_BitSet> FindByTree(const SQL_Condition* node, const F& findLeaf) {
  if (!node) throw xFBL_Exception(kErrorAssertionNull);
  if (node->op == SQL_Condition::kAnd || node->op == SQL_Condition::kOr) {
    if (!node->left || !node->right) throw xFBL_Exception(kErrorAssertionNull);
    auto left = FindByTree(node->left.get(), findLeaf);
    auto right = FindByTree(node->right.get(), findLeaf);
    if (!left || !right) return left ? std::move(left) : std::move(right);
    return node->op == SQL_Condition::kAnd ? left->Intersection(*right) : left->Union(*right);
  }
  if (!node->field) throw xFBL_Exception(kErrorAssertionFailed);
  return findLeaf(node);
}

std::unique_ptr<FBL_BitSet> FindNotNulls(FBL_BaseField& field);

// Runs the field's pending query, see query_parser.h, and clears it; null when there is none.
std::unique_ptr<FBL_BitSet> SearchByPendingQuery(FBL_BaseField& field);

// For records that change together: whether one that isn't among them holds the current value, or
// one that came before, whose keys stand in the set.
bool IsTakenBeside(FBL_BaseField& field, const FBL_BitSet& changing, FBL_KeySet& others);
