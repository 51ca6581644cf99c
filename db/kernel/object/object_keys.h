// The keys that the data of a base object is enciphered with.
#pragma once

#include <vector>

#include "db/kernel/storage/cipher.h"
#include "db/kernel/storage/record_set.h"

class FBL_BaseField;
class OBL_BaseObject;
class OBL_DataBase;

// While data of the object is enciphered and its key hasn't been given, operations that would
// write, sort or search throw 326.
class OBL_ObjectKeys {
 public:
  explicit OBL_ObjectKeys(OBL_BaseObject& object) : mObject(object) {}
  OBL_ObjectKeys(const OBL_ObjectKeys&) = delete;
  OBL_ObjectKeys& operator=(const OBL_ObjectKeys&) = delete;

  const FBL_CipherHandle& GetEncryptor() const { return mEncryptor; }
  const FBL_CipherHandle& GetDecryptor() const { return mDecryptor; }
  bool IsEncrypted() const;
  bool LacksKey();  // some of the data is enciphered with a key that hasn't been given
  bool LacksKeyOf(FBL_BaseField& field);
  void RequireKey();

  void LoadKeys();          // takes the database's, unless the object has one of its own or none
  void TakeStructureKey();  // for the system items
  void TakeRandomKey();     // for a temporary object without fields: nobody else reads its files
  void TakeDatabaseKey();   // when the database gets it while it is open
  void StoreKeyItems();

  void UseKey(const FBL_KeyHandle& key);
  void ChangeKey(const FBL_KeyHandle& oldKey, const FBL_KeyHandle& newKey);
  // Nothing for objects with another key; after a failure all have the key that they had before.
  // Store the items once the database has its new key.
  static void ReplaceCiphers(const std::vector<OBL_BaseObject*>& objects,
                             const FBL_CipherHandle& oldDecryptor,
                             const FBL_CipherHandle& newEncryptor,
                             const FBL_CipherHandle& newDecryptor);

 private:
  OBL_DataBase& GetDataBase() const;
  RecID GetRow() const;  // the object's among the system items
  bool HasUnknownKey() const;
  void SetKey(const FBL_CipherHandle& encryptor, const FBL_CipherHandle& decryptor);
  void ReopenWithKey();

  OBL_BaseObject& mObject;
  FBL_CipherHandle mEncryptor;
  FBL_CipherHandle mDecryptor;
  bool mMayLackKey = true;
};
