/*
 * Turns a key into a cipher for one direction and runs it over buffers. CreateCipher refuses
 * missing keys and unknown kinds, and gives an encipherer its check text before handing it out.
 * From then on the calls are const and each block is transformed on its own, so no state passes
 * from one block to the next.
 */
#include "db/kernel/storage/cipher.h"

#include "db/kernel/base/hex_text.h"
#include "db/kernel/storage/blowfish.h"

FBL_EncryptionKey::FBL_EncryptionKey(const void* bytes, u32 length) {
  mBytes.Assign(bytes, length);
}

FBL_EncryptionKey::~FBL_EncryptionKey() {
  // Keys don't stay in freed memory; volatile, or the compiler would leave the writes out.
  volatile char* bytes = mBytes.Data();
  for (u32 i = 0; i < mBytes.Length(); ++i) bytes[i] = 0;
}

void FBL_Encryption::ProcessBuffer(u8* buffer, u32 length) const {
  const u32 size = BlockSize();
  // Testing before subtracting keeps the unsigned length from wrapping: 20 bytes give two blocks
  // of 8, and the last 4 aren't touched.
  for (; length >= size; length -= size, buffer += size) TransformBlock(buffer);
}

void FBL_Encryption::PrepareCheckText() {
  u8 block[] = {'K', 'e', 'y', ' ', 't', 'e', 's', 't'};
  ProcessBuffer(block, sizeof block);
  // Byte by byte, since the text of several bytes at once has spaces between them. Appending means
  // that a second call would double the 16 digits.
  for (const u8 byte : block) mCheckText.Append(BinaryToHexText(&byte, 1));
}

namespace {

class FBL_Blowfish : public FBL_Encryption {
 public:
  FBL_Blowfish(const FBL_EncryptionKey& key, bool forDecryption)
      : mCipher({key.Bytes(), key.Length()}, forDecryption) {}

  bool IsEqual(const FBL_Encryption* other) const override {
    // Null and ciphers of another class both give null here. Subkeys are compared, not key bytes,
    // so different keys can be equal.
    const auto* blowfish = dynamic_cast<const FBL_Blowfish*>(other);
    return blowfish != nullptr && mCipher.HasSameSubkeys(blowfish->mCipher);
  }
  void TransformBlock(u8* block) const override { mCipher.Transform(block, block); }
  void Transform(const u8* in, u8* out) const override { mCipher.Transform(in, out); }
  u32 BlockSize() const override { return Blowfish::kBlockSize; }

 private:
  Blowfish mCipher;
};

}  // namespace

FBL_CipherHandle CreateCipher(u8 kind, const FBL_KeyHandle& key, bool forDecryption) {
  if (!key || key->IsEmpty() || kind != kBlowfish) return nullptr;
  FBL_CipherHandle cipher = MakeSharable<FBL_Blowfish>(*key, forDecryption);
  if (!forDecryption) cipher->PrepareCheckText();
  return cipher;
}

bool AreSameCipher(const FBL_CipherHandle& a, const FBL_CipherHandle& b) {
  // The first comparison also covers two empty handles; the second must not call through one.
  return a == b || (a && b && a->IsEqual(b.Get()));
}
