// Objects with several holders, of which the last one deletes them: keys, ciphers, the properties
// that a field shares with its clones.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "db/kernel/base/integers.h"

// Counts its holders. Objects are made with new and held through FBL_Handle only. The count is not
// guarded: all holders of an object live on one thread at a time.
class FBL_Sharable {
 public:
  FBL_Sharable() = default;
  FBL_Sharable(const FBL_Sharable&) {}  // a copy starts without holders
  FBL_Sharable& operator=(const FBL_Sharable&) { return *this; }

  void AddReference() const { ++mReferences; }
  void ReleaseReference() const {
    if (--mReferences == 0) delete this;
  }
  u32 ReferenceCount() const { return mReferences; }

 protected:
  virtual ~FBL_Sharable() = default;

 private:
  mutable u32 mReferences = 0;
};

// One counted reference to a T, or none.
template <class T>
class FBL_Handle {
 public:
  FBL_Handle() = default;
  FBL_Handle(std::nullptr_t) {}
  explicit FBL_Handle(T* object) : mObject(object) {
    if (mObject) mObject->AddReference();
  }
  FBL_Handle(const FBL_Handle& other) : FBL_Handle(other.mObject) {}
  FBL_Handle(FBL_Handle&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> FBL_Handle(const FBL_Handle<U>& other)
      : FBL_Handle(other.Get()) {}
  ~FBL_Handle() {
    if (mObject) mObject->ReleaseReference();
  }
  FBL_Handle& operator=(FBL_Handle other) noexcept {
    std::swap(mObject, other.mObject);
    return *this;
  }

  T* Get() const { return mObject; }
  T* operator->() const { return mObject; }
  T& operator*() const { return *mObject; }
  explicit operator bool() const { return mObject != nullptr; }
  friend bool operator==(const FBL_Handle& a, const FBL_Handle& b) = default;

 private:
  T* mObject = nullptr;
};

// FBL_Handle key = MakeSharable<FBL_EncryptionKey>(bytes, length);
template <class T, class... Arguments>
FBL_Handle<T> MakeSharable(Arguments&&... arguments) {
  return FBL_Handle<T>(new T(std::forward<Arguments>(arguments)...));
}
