// Failures of the database: one exception family, each carrying the number that scripts read, and
// the texts of the numbers.
#pragma once

#include <exception>
#include <memory>
#include <string_view>

#include "db/kernel/base/integers.h"
#include "db/kernel/base/string.h"

enum FBL_ErrorCode : i32 {
  // Without a text, as the operating system's own numbers, which travel in the same exceptions.
  kErrorEndOfFile = -39,  // a read past the end of a file
  kErrorBlobOffset = 38,  // an offset beyond the end of a BLOB value

  kErrorNone = 0,
  kErrorInternal = 300,
  kErrorDataFile = 301,
  kErrorField = 303,
  kErrorIndex = 304,
  kErrorParser = 305,
  kErrorCacheMissing = 306,
  kErrorAssertionFailed = 307,
  kErrorAssertionNull = 308,
  kErrorCacheTooSmall = 309,
  kErrorNewerVersion = 320,
  kErrorCannotReadDomain = 321,
  kErrorFileNotFound = 322,
  kErrorWrongPassword = 325,
  kErrorWrongEncryptionKey = 326,
  kErrorDatabaseNotOpen = 327,
  kErrorWrongStructureEncryptionKey = 328,
  kErrorFieldConstant = 341,
  kErrorFieldMethod = 342,
  kErrorFieldUnique = 344,
  kErrorFieldNameNotUnique = 346,
  kErrorFieldNotMethod = 347,
  kErrorVarCharInventory = 348,
  kErrorCannotCreateField = 349,
  kErrorVarCharFieldCorrupted = 351,
  kErrorIndexCorrupted = 370,
  kErrorCannotBuildIndex = 371,
  kErrorIndexInventory = 372,
  kErrorNeedValue = 380,
  kErrorNeedLeftBound = 381,
  kErrorNeedRightBound = 382,
  kErrorWrongBaseObjectRef = 391,
  kErrorObject = 500,
  kErrorBaseObject = 501,
  kErrorRelation = 502,
  kErrorWrongChildType = 521,
  kErrorCorruptedChain = 523,
  kErrorExpectedBaseObjectNotFound = 524,
  kErrorExpectedFieldNotFound = 525,
  kErrorRelationNotEmpty = 551,
  kErrorExpectedSelect = 600,
  kErrorExpectedFrom = 601,
  kErrorSqlTableNotFound = 602,
  kErrorSqlFieldNotFound = 603,
  kErrorSyntaxError = 604,
  kErrorCannotBeUpdated = 605,
  kErrorExpectedNull = 606,
  kErrorExpectedOpeningBracket = 607,
  kErrorExpectedClosingBracket = 608,
  kErrorExpectedExpression = 609,
  kErrorWrongFieldType = 610,
  kErrorExpectedValue = 612,
  kErrorWrongLink = 613,
  kErrorAmbiguousLink = 614,
  kErrorMissingLink = 615,
  kErrorWrongExpression = 616,
  kErrorExpectedComma = 618,
  kErrorNotEnoughParameters = 619,
  kErrorExpectedTable = 620,
  kErrorExpectedValues = 623,
  kErrorExpectedEquals = 625,
  kErrorExpectedFullStop = 626,
  kErrorInvalidFieldLength = 627,
  kErrorInvalidFieldValue = 628,
  kErrorMissingFieldValues = 629,
  kErrorOrderByNotSelected = 640,
};

// The position of a code in the table of texts, from 1, or 0 for a code without a text.
u32 ErrorIndex(i32 code);

// The text of a code; empty for a code without one.
std::string_view ErrorText(i32 code);

// Thrown by value. Codes without a class of their own are thrown as the base class. Handlers for an
// intermediate class catch all of that kind.
class xFBL_Exception : public std::exception {
 public:
  explicit xFBL_Exception(i32 code) : mCode(code) {}
  xFBL_Exception(i32 code, std::string_view message);  // the message replaces the code's text

  i32 GetCode() const { return mCode; }

  // The message, else the text of the code. Null is allowed and does nothing.
  void GetErrorString(FBL_String* out) const;

  // The same text, valid as long as the exception; for logs and test reports.
  const char* what() const noexcept override;

 private:
  i32 mCode;
  std::shared_ptr<const FBL_String> mMessage;  // shared, so that copying an exception can't throw
};

class xFBL_DataFileError : public xFBL_Exception {
 public:
  xFBL_DataFileError() : xFBL_Exception(kErrorDataFile) {}

 protected:
  explicit xFBL_DataFileError(i32 code) : xFBL_Exception(code) {}
};

class xFBL_CantOpenNewVersion : public xFBL_DataFileError {
 public:
  xFBL_CantOpenNewVersion() : xFBL_DataFileError(kErrorNewerVersion) {}
};

class xFBL_CantReadDomain : public xFBL_DataFileError {
 public:
  xFBL_CantReadDomain() : xFBL_DataFileError(kErrorCannotReadDomain) {}
};

class xFBL_WrongEncryptionKey : public xFBL_DataFileError {
 public:
  xFBL_WrongEncryptionKey() : xFBL_DataFileError(kErrorWrongEncryptionKey) {}
};

class xFBL_DatabaseIsNotOpened : public xFBL_DataFileError {
 public:
  xFBL_DatabaseIsNotOpened() : xFBL_DataFileError(kErrorDatabaseNotOpen) {}
};

class xFBL_WrongStructureEncryptionKey : public xFBL_DataFileError {
 public:
  xFBL_WrongStructureEncryptionKey() : xFBL_DataFileError(kErrorWrongStructureEncryptionKey) {}
};

class xFBL_FieldError : public xFBL_Exception {
 public:
  xFBL_FieldError() : xFBL_Exception(kErrorField) {}

 protected:
  explicit xFBL_FieldError(i32 code) : xFBL_Exception(code) {}
};

class xFBL_FieldIsConstant : public xFBL_FieldError {
 public:
  xFBL_FieldIsConstant() : xFBL_FieldError(kErrorFieldConstant) {}
};

class xFBL_FieldIsUnique : public xFBL_FieldError {
 public:
  xFBL_FieldIsUnique() : xFBL_FieldError(kErrorFieldUnique) {}
};

class xFBL_InvPageVarChar : public xFBL_FieldError {
 public:
  xFBL_InvPageVarChar() : xFBL_FieldError(kErrorVarCharInventory) {}
};

class xFBL_CorruptedVarChar : public xFBL_FieldError {
 public:
  xFBL_CorruptedVarChar() : xFBL_FieldError(kErrorVarCharFieldCorrupted) {}
};

class xFBL_IndexError : public xFBL_Exception {
 public:
  xFBL_IndexError() : xFBL_Exception(kErrorIndex) {}

 protected:
  explicit xFBL_IndexError(i32 code) : xFBL_Exception(code) {}
};

class xFBL_SXCorrupted : public xFBL_IndexError {
 public:
  xFBL_SXCorrupted() : xFBL_IndexError(kErrorIndexCorrupted) {}

 protected:
  explicit xFBL_SXCorrupted(i32 code) : xFBL_IndexError(code) {}
};

class xFBL_InvPage : public xFBL_SXCorrupted {
 public:
  xFBL_InvPage() : xFBL_SXCorrupted(kErrorIndexInventory) {}
};

class xFBL_FailToBuild : public xFBL_IndexError {
 public:
  xFBL_FailToBuild() : xFBL_IndexError(kErrorCannotBuildIndex) {}
};

class xFBL_ParserError : public xFBL_Exception {
 public:
  xFBL_ParserError() : xFBL_Exception(kErrorParser) {}

 protected:
  explicit xFBL_ParserError(i32 code) : xFBL_Exception(code) {}
};

class xFBL_NeedValue : public xFBL_ParserError {
 public:
  xFBL_NeedValue() : xFBL_ParserError(kErrorNeedValue) {}
};

class xFBL_NeedLeftBound : public xFBL_ParserError {
 public:
  xFBL_NeedLeftBound() : xFBL_ParserError(kErrorNeedLeftBound) {}
};

class xFBL_NeedRightBound : public xFBL_ParserError {
 public:
  xFBL_NeedRightBound() : xFBL_ParserError(kErrorNeedRightBound) {}
};

class xOBL_Exception : public xFBL_Exception {
 public:
  xOBL_Exception() : xFBL_Exception(kErrorObject) {}

 protected:
  explicit xOBL_Exception(i32 code) : xFBL_Exception(code) {}
};

class xOBL_BaseObjectError : public xOBL_Exception {
 public:
  xOBL_BaseObjectError() : xOBL_Exception(kErrorBaseObject) {}

 protected:
  explicit xOBL_BaseObjectError(i32 code) : xOBL_Exception(code) {}
};

class xOBL_WrongChildType : public xOBL_BaseObjectError {
 public:
  xOBL_WrongChildType() : xOBL_BaseObjectError(kErrorWrongChildType) {}
};

class xOBL_CorruptedChain : public xOBL_BaseObjectError {
 public:
  xOBL_CorruptedChain() : xOBL_BaseObjectError(kErrorCorruptedChain) {}
};

class xOBL_ExpectedBONotFound : public xOBL_BaseObjectError {
 public:
  xOBL_ExpectedBONotFound() : xOBL_BaseObjectError(kErrorExpectedBaseObjectNotFound) {}
};

class xOBL_ExpectedFieldNotFound : public xOBL_BaseObjectError {
 public:
  xOBL_ExpectedFieldNotFound() : xOBL_BaseObjectError(kErrorExpectedFieldNotFound) {}
};

class xOBL_RelationError : public xOBL_Exception {
 public:
  xOBL_RelationError() : xOBL_Exception(kErrorRelation) {}

 protected:
  explicit xOBL_RelationError(i32 code) : xOBL_Exception(code) {}
};

class xOBL_RelationIsNotEmpty : public xOBL_RelationError {
 public:
  xOBL_RelationIsNotEmpty() : xOBL_RelationError(kErrorRelationNotEmpty) {}
};

// Thrown by the SQL parsers with one of the codes 600 to 640.
class xOBL_ParserError : public xOBL_Exception {
 public:
  explicit xOBL_ParserError(i32 code, u32 position = 0)
      : xOBL_Exception(code), mPosition(position) {}

  u32 GetPosition() const { return mPosition; }  // in characters from the start of the text

 private:
  u32 mPosition;
};
