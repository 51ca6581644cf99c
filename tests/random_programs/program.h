// Programs that are made at random, as a tree: it can be written as source text, and be evaluated
// without the compiler.
//
// A program has global variables and arrays of numbers, texts and nodes, procedures, of which each
// calls only earlier ones, and the classes Node, Leaf and Bomb. Their destructors print, and change
// the global variables while others use them.
#pragma once

#include <memory>
#include <string>
#include <vector>

enum class Type { kNone, kNumber, kText, kNode };

struct Variable {
  std::string name;
  Type type = Type::kNumber;
  bool isByRef = false;
  bool isFixed = false;  // Self, and the counters of loops
};

struct VariablePlace {
  bool isGlobal = false;
  std::size_t index = 0;
};

enum class NodeClass { kNode, kLeaf, kBomb };
enum class Field { kId, kText, kLink };

struct Expression;
using ExpressionRef = std::unique_ptr<Expression>;

struct Expression {
  enum Kind {
    kConstant,    // number
    kLiteral,     // text
    kVariable,    // place
    kArithmetic,  // text is the operator, of a and b
    kUbound,      // of the array of elementType
    kLength,      // of the text a
    kElement,     // number a, of the array of elementType
    kField,       // of the node a
    kCall,        // of the procedure with that number
    kMethod,      // node.Value(number)
    kJoin,        // of the texts a and b
    kLetter,      // of the text a at position b, modulo 4
    kStr,         // of the number a, cut to three digits
    kNew,         // an object of nodeClass, with the id a
    kNil,
    kPop,      // from the array of nodes
    kCast,     // of the node a to nodeClass
    kCompare,  // text is the operator, of a and b
    kIsA,      // whether a node is of nodeClass
    kAnd,      // and kOr, kNot: of conditions
    kOr,
    kNot,
  };

  Kind kind = kConstant;
  Type type = Type::kNumber;  // kNone for a condition
  int number = 0;
  std::string text;
  VariablePlace place;
  Type elementType = Type::kNumber;
  NodeClass nodeClass = NodeClass::kNode;
  Field field = Field::kId;
  std::vector<ExpressionRef> parts;  // a and b, or the arguments
};

struct Statement {
  enum Kind {
    kAssign,         // place = a
    kAssignField,    // place.field = a
    kAssignElement,  // array(a) = b
    kAppend,         // array.Append a
    kInsert,         // array.Insert a, b
    kRemove,         // array.Remove a
    kRedim,          // Redim array(number)
    kIf,             // a: first, otherwise second
    kFor,            // place = 0 To number: first
    kForEach,        // place In array: first
    kCall,           // a Sub
    kPrint,
    kRaise,
    kReturn,
  };

  Kind kind = kPrint;
  VariablePlace place;
  Field field = Field::kId;
  Type elementType = Type::kNumber;
  int number = 0;
  std::vector<ExpressionRef> parts;
  std::vector<Statement> first;
  std::vector<Statement> second;
};

// What can be raised, and what clauses name. The first one stands for all, and for a division by
// zero.
enum class Failure { kAny, kNilObject, kOutOfBounds, kIllegalCast, kOops };

struct Clause {
  Failure taken = Failure::kAny;
  std::vector<Statement> statements;
};

struct Procedure {
  Type result = Type::kNone;
  std::size_t parameterCount = 0;
  std::vector<Variable> variables;  // the parameters come first
  std::vector<Statement> statements;
  std::vector<Clause> clauses;
};

struct Program {
  std::vector<Variable> globals;  // the first two are `fuel` and `fuse`
  std::vector<Procedure> procedures;
  Procedure method;      // Value, of Node; its first variable is Self
  Procedure destructor;  // what ~Node does for as long as there is fuel
  Procedure main;
};

inline constexpr std::size_t kFuel = 0;  // how often destructors may still do something
inline constexpr std::size_t kFuse = 1;  // 1 if the next Bomb that goes off raises an exception

Program MakeRandomProgram(unsigned seed);
std::string WriteSource(const Program& program);

// What the program prints. False if that takes too long.
bool Evaluate(const Program& program, std::vector<std::string>& printed);
