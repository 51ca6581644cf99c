// How a kit object and the script object that shows it know each other.
#pragma once

#include <utility>

// A script object keeps the address of its kit object in a word of its own. Whichever of the two
// goes first tells the other one; what that means for a script object is known to the layer above.
class YDK_ScriptLink {
 public:
  using Release = void (*)(void* scriptObject);

  YDK_ScriptLink() = default;
  YDK_ScriptLink(const YDK_ScriptLink&) = delete;
  YDK_ScriptLink& operator=(const YDK_ScriptLink&) = delete;
  ~YDK_ScriptLink() { Cut(); }

  // The word holds the kit object's address already. release gives back the reference that the kit
  // object has on the script object; null when it has none.
  void Connect(void** scriptSlot, void* scriptObject, Release release) {
    mScriptSlot = scriptSlot;
    mScriptObject = scriptObject;
    mReleaseScript = release;
  }

  void* GetScriptObject() const { return mScriptObject; }  // null when there is none

  // The kit object goes: clears the word, then releases the script object.
  void Cut() {
    if (void** const slot = std::exchange(mScriptSlot, nullptr)) *slot = nullptr;
    void* const object = std::exchange(mScriptObject, nullptr);
    if (const Release release = std::exchange(mReleaseScript, nullptr)) release(object);
  }

  // The script object goes.
  void Forget() {
    mScriptSlot = nullptr;
    mScriptObject = nullptr;
    mReleaseScript = nullptr;
  }

 private:
  void** mScriptSlot = nullptr;
  void* mScriptObject = nullptr;
  Release mReleaseScript = nullptr;
};
