/*
 * Builds both functions from one template whose flag gives the cipher its direction. The text is
 * transformed in its own buffer, which is why the result is announced with the length of the first
 * argument.
 */
#include "db/sql/formula/coding_functions.h"

#include "db/kernel/storage/cipher.h"

namespace {

template <bool isDecoding>
FBL_String Code(OBL_TextCall& call) {
  FBL_String text = call.Text(0, call.GetLimit());
  const FBL_String key = call.Text(1, OBL_TextCall::kUnlimited, OBL_TextCall::kObject);
  const FBL_CipherHandle cipher = CreateCipher(
      kBlowfish, FBL_KeyHandle(new FBL_EncryptionKey(key.CString(), key.Length())), isDecoding);
  if (cipher) {
    cipher->ProcessBuffer(reinterpret_cast<u8*>(text.Data()), text.Length());
  } else {
    call.SetNull();
  }
  return text;
}

u64 LengthOfText(OBL_TextLengths& lengths) {
  return lengths.Text(0);
}

}  // namespace

const OBL_TextFunction kEncode{Code<false>, LengthOfText};
const OBL_TextFunction kDecode{Code<true>, LengthOfText};
