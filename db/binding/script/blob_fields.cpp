// Values of any length: YBLOB, YText and YPicture.
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <vector>

#include "db/binding/script/typed_field.h"
#include "db/kernel/field/jpeg_coder.h"

namespace {

// The kit writes straight into the buffer that ReadNewString hands out, so no copy is made in
// between. The range isn't checked here; callers have to pass one that lies within the value.
HostString* ReadBytes(BF_BLOB& blob, u32 size, u32 offset) {
  return ReadNewString(size, [&](char* buffer) { return blob.ReadData(buffer, size, offset); });
}

// A negative offset lies beyond every value, and fails with 38 as such.
void WriteBytes(BF_BLOB* blob, const HostString* data, i32 offset) {
  // The length comes from the string and not from a closing zero, so data with zero bytes inside
  // is written whole.
  const std::string_view bytes = ViewOf(data);
  if (!blob) return;
  blob->WriteData(bytes.data(), static_cast<u32>(bytes.size()), static_cast<u32>(offset));
}

// ---- YBLOB

void ConstructBlob(HostObject* instance, HostString* name, i32 segmentSize) {
  // The lambda is a factory: it gets the name as text and returns the new kit field in a
  // unique_ptr, which makes the transfer of ownership explicit. The other constructors here follow
  // the same pattern.
  ConstructField("BLOB_Ctor...", instance, name, [segmentSize](const char* text) {
    return std::make_unique<YDK_BLOB>(text, static_cast<u32>(segmentSize));
  });
}

i32 GetDataSize(HostObject* instance) {
  return Plain<YDK_BLOB>("GetDataSize_BLOB...", instance, [](YDK_BLOB& field) {
    BF_BLOB* const blob = field.GetBlob();
    const u32 size = blob ? blob->GetDataSize() : 0;
    // Scripts get a signed 32-bit number: 2147483648 bytes would show as a negative size, so
    // anything above 2147483647 is an error instead.
    if (size > 0x7FFFFFFF) throw xFBL_Exception(kErrorBlobOffset);
    return static_cast<i32>(size);
  });
}

void DeleteData(HostObject* instance) {
  Plain<YDK_BLOB>("Delete_BLOB...", instance, [](YDK_BLOB& field) {
    BF_BLOB* const blob = field.GetBlob();
    if (blob && !blob->IsNull()) blob->DeleteData();
  });
}

HostString* ReadRawData(HostObject* instance) {
  return Plain<YDK_BLOB>("ReadRawData_BLOB...", instance, [](YDK_BLOB& field) -> HostString* {
    BF_BLOB* const blob = field.GetBlob();
    return blob ? ReadBytes(*blob, blob->GetDataSize(), 0) : nullptr;
  });
}

HostString* ReadSomeRawData(HostObject* instance, i32 howMuch, i32 offset) {
  return Plain<YDK_BLOB>("ReadRawData_BLOB1...", instance, [=](YDK_BLOB& field) -> HostString* {
    BF_BLOB* const blob = field.GetBlob();
    // A negative length gives null without an error, while a range outside the value throws below.
    if (!blob || howMuch < 0) return nullptr;
    // Must come before the null test and the size, so that both describe the value as calculated
    // now and not the one from before.
    blob->UpdateCalculatedValue();
    if (blob->IsNull()) return nullptr;
    const u32 size = blob->GetDataSize();
    const u32 start = static_cast<u32>(offset);
    const u32 length = static_cast<u32>(howMuch);
    // The order matters: once start is known to be at most size, the subtraction can't wrap,
    // whereas start + length could. With 10 bytes and start 8, length 2 passes and length 3
    // throws; start 10 with length 0 passes too. An offset of -1 is 4294967295 by now and fails
    // the first test.
    if (start > size || length > size - start) throw xFBL_Exception(kErrorBlobOffset);
    return ReadBytes(*blob, length, start);
  });
}

void WriteRawData(HostObject* instance, HostString* data) {
  Plain<YDK_BLOB>("WriteRawData_BLOB...", instance,
                  [data](YDK_BLOB& field) { WriteBytes(field.GetBlob(), data, 0); });
}

void WriteRawDataAt(HostObject* instance, HostString* data, i32 offset) {
  Plain<YDK_BLOB>("WriteRawData_BLOB1...", instance,
                  [=](YDK_BLOB& field) { WriteBytes(field.GetBlob(), data, offset); });
}

// Only a YPicture holds pictures; any other field has none, and takes none.
HostObject* GetNoPicture(HostObject* instance) {
  // Serves YBLOB and YText. YPicture registers functions of its own under the same declarations.
  return Guarded<YDK_BLOB>("GetPicture_BLOB...", instance,
                           [](YDK_BLOB&) -> HostObject* { return nullptr; });
}

void SetNoPicture(HostObject* instance, HostObject*) {
  Guarded<YDK_BLOB>("SetPicture_BLOB...", instance, [](YDK_BLOB&) {});
}

i32 GetSegmentSize(HostObject* instance) {
  return Guarded<YDK_BLOB>("GetSegmentSize...", instance, [](YDK_BLOB& field) {
    return static_cast<i32>(field.GetSegmentSize());
  });
}

void SetSegmentSize(HostObject* instance, u32, i32 size) {
  Guarded<YDK_BLOB>("SetSegmentSize...", instance,
                    [size](YDK_BLOB& field) { field.SetSegmentSize(static_cast<u32>(size)); });
}

// The tables are static because the record goes on referring to them after this function has
// returned. Being local, they are built on the first call and don't depend on the order in which
// files are initialised.
PluginClassRecord& BlobClass() {
  static PluginPropertyRecord properties[] = {
      Property("SegmentSize", "Integer", GetSegmentSize, SetSegmentSize),
      Property("Compressed", "Boolean", HasFlag<"BLOB_GetCompressed...", kCompressed>,
               SetFlag<"BLOB_SetCompressed...", kCompressed>),
  };
  static PluginMethodRecord methods[] = {
      {Entry(ConstructBlob), nullptr, "YBLOB(inName as String, inSegmentSize as integer)"},
      {Entry(GetDataSize), nullptr, "GetDataSize as Integer"},
      {Entry(DeleteData), nullptr, "DeleteData"},
      {Entry(ReadRawData), nullptr, "ReadRawData as String"},
      {Entry(ReadSomeRawData), nullptr,
       "ReadRawData(inHowMuch as Integer, inOffset as Integer) as String"},
      {Entry(WriteRawData), nullptr, "WriteRawData(inData as String)"},
      {Entry(WriteRawDataAt), nullptr, "WriteRawData(inData as String, inOffset as Integer)"},
      {Entry(GetNoPicture), nullptr, "GetPicture as Picture"},
      {Entry(SetNoPicture), nullptr, "SetPicture(Pic as Picture)"},
  };
  static PluginClassRecord record = FieldClass("YBLOB", properties, methods);
  return record;
}

// ---- YText

void ConstructText(HostObject* instance, HostString* name, i32 segmentSize) {
  ConstructField("Text_Ctor...", instance, name, [=](const char* text) {
    return std::make_unique<YDK_Text>(text, static_cast<u32>(segmentSize));
  });
}

void ConstructTextWithLanguage(HostObject* instance, HostString* name, i32 segmentSize,
                               HostString* language) {
  ConstructField("Text_Ctor2...", instance, name, [=](const char* text) {
    return std::make_unique<YDK_Text>(text, static_cast<u32>(segmentSize),
                                      HostStringText(language));
  });
}

void ConstructTextWithAll(HostObject* instance, HostString* name, i32 segmentSize,
                          HostString* language, i32 flags) {
  ConstructField("Text_Ctor22...", instance, name, [=](const char* text) {
    return std::make_unique<YDK_Text>(text, static_cast<u32>(segmentSize), HostStringText(language),
                                      FlagsFromScript(flags));
  });
}

HostString* GetString(HostObject* instance) {
  // Goes through the getter of Value, so both give the same text; the trace shows Text_GetString
  // with Text_GetValue inside.
  return Plain<YDK_Text>("Text_GetString...", instance,
                         [instance](YDK_Text&) { return GetLongText(instance); });
}

void SetString(HostObject* instance, HostString* text) {
  // The 0 fills the place of the number that the host passes to setters; SetLongText ignores it.
  Plain<YDK_Text>("Text_SetString...", instance,
                  [=](YDK_Text&) { SetLongText(instance, 0, text); });
}

void SetLanguage(HostObject* instance, u32, HostString* name) {
  Plain<YDK_Text>("Text_SetLanguage...", instance,
                  [name](YDK_Text& field) { field.SetLanguage(HostStringText(name)); });
}

PluginClassRecord& TextClass() {
  static PluginPropertyRecord properties[] = {
      Property("Value", "String", GetLongText, SetLongText),
      Property("Language", "String", GetLanguage<"Text", YDK_Text>, SetLanguage),
      IndexByWordsProperty<"Text">(),
  };
  static PluginMethodRecord methods[] = {
      {Entry(ConstructText), nullptr, "YText(inName as String, inSegmentSize as integer)"},
      {Entry(ConstructTextWithLanguage), nullptr,
       "YText(inName as String, inSegmentSize as integer, inLanguage as String)"},
      {Entry(ConstructTextWithAll), nullptr,
       "YText(inName as String, inSegmentSize as integer, inLanguage as String, inFlags as "
       "integer)"},
      {Entry(GetString), nullptr, "GetString() as String"},
      {Entry(SetString), nullptr, "SetString(inStr as String)"},
  };
  // Naming YBLOB as the base gives YText the raw reading and writing too. The functions above that
  // ask for a YDK_BLOB are therefore also called with instances of YText and YPicture.
  static PluginClassRecord record = FieldClass("YText", properties, methods, "YBLOB");
  return record;
}

// ---- YPicture

void ConstructPicture(HostObject* instance, HostString* name, i32 segmentSize) {
  ConstructField("Picture_Ctor...", instance, name, [=](const char* text) {
    return std::make_unique<YDK_Picture>(text, static_cast<u32>(segmentSize));
  });
}

HostObject* GetPicture(HostObject* instance) {
  return Guarded<YDK_Picture>("GetPicture_PICT...", instance,
                              [](YDK_Picture& field) -> HostObject* {
                                BF_Picture* const kernel = field.GetPicture();
                                if (!kernel) return nullptr;
                                const std::vector<u8> bitmap = kernel->GetPicture();
                                if (bitmap.empty()) return nullptr;
                                // The vector frees its memory at the end of the lambda, but the
                                // picture needs bytes that last, so they are copied into a
                                // separate block. Once that is handed over it must not be freed
                                // here.
                                void* const block = std::malloc(bitmap.size());
                                if (!block) throw std::bad_alloc();
                                std::memcpy(block, bitmap.data(), bitmap.size());
                                return KeskBuildPictureFromDIB(block, 1);  // which owns it now
                              });
}

// Its bitmap stays in place while this exists.
class LockedPicture {
 public:
  // Members are initialised before the body runs, so the description starts out zeroed. If the
  // call fills in no bitmap, GetBitmap finds a null pointer and gives an empty span.
  explicit LockedPicture(HostObject* picture) : mPicture(picture) {
    lockPictureDescription(picture, &mDescription);
  }
  // Also runs when SetPictureWithQuality throws, which a pair of plain calls would not ensure.
  ~LockedPicture() { unlockPictureDescription(mPicture); }
  // A copy would unlock the same picture a second time.
  LockedPicture(const LockedPicture&) = delete;
  LockedPicture& operator=(const LockedPicture&) = delete;

  // The span only borrows the picture's memory, so it must not be used after this object is gone.
  // Its length is worked out from the bitmap itself.
  std::span<const u8> GetBitmap() const {
    if (!mDescription.bitmap) return {};
    return {static_cast<const u8*>(mDescription.bitmap), AnalyseDib(mDescription.bitmap).size};
  }

 private:
  HostObject* mPicture;
  PictureDescription mDescription{};
};

void SetPictureWithQuality(HostObject* instance, HostObject* picture, i32 quality) {
  Guarded<YDK_Picture>("SetPicture_PICT2...", instance, [=](YDK_Picture& field) {
    BF_Picture* const kernel = field.GetPicture();
    // A missing picture leaves the stored one as it is and doesn't clear the field. The test comes
    // first so that no null picture is locked.
    if (!kernel || !picture) return;
    const LockedPicture locked(picture);
    // The kit turns a bitmap down by returning false, which becomes an exception here. The quality
    // is cut to 16 bits and not checked: 65586 would count as 50.
    if (!kernel->SetPicture(locked.GetBitmap(), static_cast<u16>(quality))) {
      throw xFBL_Exception(kErrorInvalidFieldValue);
    }
  });
}

void SetPicture(HostObject* instance, HostObject* picture) {
  constexpr i32 kUsualQuality = 50;
  Plain<YDK_Picture>("SetPicture_PICT...", instance, [=](YDK_Picture&) {
    SetPictureWithQuality(instance, picture, kUsualQuality);
  });
}

HostString* GetJPG(HostObject* instance) {
  return Guarded<YDK_Picture>("Picture_GetJPG...", instance, [](YDK_Picture& field) -> HostString* {
    BF_Picture* const kernel = field.GetPicture();
    // Without a picture object the vector is empty too, so the one test below covers both cases.
    const std::vector<u8> jpeg = kernel ? kernel->GetJPEG() : std::vector<u8>();
    if (jpeg.empty()) return nullptr;
    // The length is given explicitly because JPEG data can contain zero bytes, at which a plain C
    // string would end.
    return NewString({reinterpret_cast<const char*>(jpeg.data()), jpeg.size()});
  });
}

void PutJPG(HostObject* instance, HostString* jpeg) {
  Guarded<YDK_Picture>("Picture_PutJPG...", instance, [jpeg](YDK_Picture& field) {
    BF_Picture* const kernel = field.GetPicture();
    if (!kernel || !jpeg) return;
    // Here too the length comes from the host string, so zero bytes don't cut the data short. A
    // null string has already returned above and changes nothing.
    kernel->PutJPEG(HostStringText(jpeg), static_cast<u32>(HostStringLength(jpeg)));
  });
}

PluginClassRecord& PictureClass() {
  static PluginMethodRecord methods[] = {
      {Entry(ConstructPicture), nullptr, "YPicture(inName as String, inSegmentSize as integer)"},
      {Entry(GetPicture), nullptr, "GetPicture as Picture"},
      {Entry(SetPicture), nullptr, "SetPicture(Pic as Picture)"},
      {Entry(SetPictureWithQuality), nullptr, "SetPicture(Pic as Picture, inQuality as Integer)"},
      {Entry(GetJPG), nullptr, "GetJPG() as String"},
      {Entry(PutJPG), nullptr, "PutJPG(inJPG as String)"},
  };
  static PluginClassRecord record = FieldClass("YPicture", {}, methods, "YBLOB");
  return record;
}

}  // namespace

HostString* GetLongText(HostObject* instance) {
  return Plain<YDK_Text>("Text_GetValue...", instance, [](YDK_Text& field) -> HostString* {
    BF_BLOB* const blob = field.GetBlob();
    return blob ? ReadBytes(*blob, blob->GetDataSize(), 0) : nullptr;
  });
}

// The unused number lets this function serve directly as the setter of Value. Writing starts at
// offset 0.
void SetLongText(HostObject* instance, u32, HostString* text) {
  Plain<YDK_Text>("Text_SetValue...", instance,
                  [text](YDK_Text& field) { WriteBytes(field.GetBlob(), text, 0); });
}

std::span<PluginClassRecord* const> BlobFieldClasses() {
  // YBLOB comes first because the other two name it as their base, and this is the order of
  // registration. The array is static so that the returned span stays valid.
  static PluginClassRecord* const classes[] = {&BlobClass(), &TextClass(), &PictureClass()};
  return classes;
}
