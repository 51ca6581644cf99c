// Keys and ciphers: what turns the bytes of a protected file into others and back.
#pragma once

#include "db/kernel/base/integers.h"
#include "db/kernel/base/sharable.h"
#include "db/kernel/base/string.h"

// A counted copy of the bytes of a key. A key without bytes counts as no key: check IsEmpty before
// asking for ciphers.
class FBL_EncryptionKey : public FBL_Sharable {
 public:
  FBL_EncryptionKey(const void* bytes, u32 length);
  ~FBL_EncryptionKey() override;

  const u8* Bytes() const { return reinterpret_cast<const u8*>(mBytes.CString()); }
  u32 Length() const { return mBytes.Length(); }
  bool IsEmpty() const { return mBytes.IsEmpty(); }

 private:
  FBL_String mBytes;  // may hold zero bytes
};

// One direction of a block cipher; immutable once made, shared by all files that use it.
class FBL_Encryption : public FBL_Sharable {
 public:
  // Made from the same key for the same direction. Null equals none.
  virtual bool IsEqual(const FBL_Encryption* other) const = 0;
  virtual void TransformBlock(u8* block) const = 0;
  virtual void Transform(const u8* in, u8* out) const = 0;
  virtual u32 BlockSize() const = 0;

  // Transforms whole blocks in place; a tail shorter than a block stays as it is.
  void ProcessBuffer(u8* buffer, u32 length) const;

  // 16 hexadecimal digits that are the same for every encipherer of one key, by which a key given
  // later is recognised; empty in a decipherer. They are stored: the block behind them is fixed.
  const FBL_String& GetCheckText() const { return mCheckText; }

 protected:
  void PrepareCheckText();

 private:
  friend FBL_Handle<FBL_Encryption> CreateCipher(u8, const FBL_Handle<FBL_EncryptionKey>&, bool);
  FBL_String mCheckText;
};

using FBL_CipherHandle = FBL_Handle<FBL_Encryption>;
using FBL_KeyHandle = FBL_Handle<FBL_EncryptionKey>;

constexpr u8 kBlowfish = 1;

// None without a key (a key of length 0 included) and for any other kind.
FBL_CipherHandle CreateCipher(u8 kind, const FBL_KeyHandle& key, bool forDecryption);

// Both none, or made from the same key for the same direction.
bool AreSameCipher(const FBL_CipherHandle& a, const FBL_CipherHandle& b);
