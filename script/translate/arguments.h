// Passing arguments.
#pragma once

#include "script/translate/operands.h"

// The arguments of one call, on their way to it. Their code is taken out of them.
class ArgumentPasser {
 public:
  // `arguments` are those behind the receiver, if there is one, which is given to Convert. Errors 6
  // and 7 if there are too many or too few.
  ArgumentPasser(const FunctionInfo& function, std::span<const SemRef> arguments, bool hasReceiver,
                 SemCode& code);

  // Whether code of the program may run until all arguments are there.
  bool MayRunProgram() const;

  // The object in the first argument of a method call, as it stays whatever the others do to the
  // variable that it came from.
  SemRef KeepReceiver(const SemRef& argument);

  // Computes one value for each parameter: the argument in the parameter's type, or the value that
  // goes with the parameter. The receiver is passed as it is.
  void Convert(const SemRef& receiver = {});

  // Puts them for the call, which comes next.
  void Put();

  // Before Put, for a member of the context object: texts become strings of the host.
  void MakeHostTexts();

  // Behind the call, for whoever calls something else that can raise an exception before Release.
  void ReleaseHostTexts();

  // Behind the call: gives back the objects that were made or kept for it.
  void Release();

 private:
  struct Passed {
    const ParameterInfo* parameter;
    SemRef argument;  // empty where the parameter has a value of its own
    bool mayRunProgram;
  };

  SemRef ConvertArgument(const SemRef& argument, const TypeDescriptor& type, bool isLast);
  SemRef ConvertByRefArgument(const SemRef& argument, const TypeDescriptor& type);

  SemCode& mCode;
  SimpleVector<Passed> mPassed;
  SimpleVector<SemRef> mValues;
  SimpleVector<SemRef> mKept;
  SimpleVector<SemRef> mHostTexts;
};

// How many arguments a function takes, and which of its parameters get one.
class ParameterCounts {
 public:
  explicit ParameterCounts(const FunctionInfo& function);

  std::int32_t Least() const { return mPlain; }
  std::int32_t Most() const { return mPlain + mOptional; }

  // For each parameter in turn: whether it takes an argument in a call with so many. The last
  // optional ones go without.
  bool TakesArgument(const ParameterInfo& parameter, std::int32_t argumentCount);

 private:
  std::int32_t mPlain = 0;
  std::int32_t mOptional = 0;
  std::int32_t mOptionalSeen = 0;
};
