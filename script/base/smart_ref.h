#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

// Base of everything that a SmartRef owns. The count belongs to the object, not to its value: a
// copy starts with its own.
class Counted {
 protected:
  Counted() = default;
  Counted(const Counted&) {}
  Counted& operator=(const Counted&) { return *this; }
  ~Counted() = default;

 private:
  template <class T>
  friend class SmartRef;
  std::uint32_t mCount = 0;
};

// A counted handle; the last one destroys the object. Classes that are held through a handle of
// their base need a virtual destructor. One thread at a time.
template <class T>
class SmartRef {
 public:
  SmartRef() = default;
  SmartRef(std::nullptr_t) {}
  explicit SmartRef(T* object) : mObject(object) { Lock(); }
  SmartRef(const SmartRef& other) : mObject(other.mObject) { Lock(); }
  SmartRef(SmartRef&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
  template <class U>
  requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>)
      SmartRef(const SmartRef<U>& other)
      : mObject(other.Get()) {
    Lock();
  }
  ~SmartRef() { Release(); }

  // Takes the new object before it lets go of the old one, which may be all that holds it.
  SmartRef& operator=(SmartRef other) noexcept {
    std::swap(mObject, other.mObject);
    return *this;
  }

  void Release() {
    T* const object = std::exchange(mObject, nullptr);
    if (object && --object->mCount == 0) delete object;
  }

  bool IsValid() const { return mObject; }
  explicit operator bool() const { return mObject; }
  // Whether this is the only handle: then what it holds can be changed or taken apart.
  bool IsOnlyOne() const { return mObject && mObject->mCount == 1; }

  T* Get() const { return mObject; }
  T* operator->() const { return mObject; }
  T& operator*() const { return *mObject; }

  // The same object, not an equal one.
  friend bool operator==(const SmartRef& a, const SmartRef& b) { return a.mObject == b.mObject; }

 private:
  void Lock() {
    if (mObject) mObject->mCount++;
  }

  T* mObject = nullptr;
};

// MakeRef<Symbol>(name, type): a new object under its first handle.
template <class T, class... Arguments>
SmartRef<T> MakeRef(Arguments&&... arguments) {
  return SmartRef<T>(new T(std::forward<Arguments>(arguments)...));
}
