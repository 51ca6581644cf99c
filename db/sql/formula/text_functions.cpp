#include "db/sql/formula/text_functions.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace {

constexpr char kBlank = ' ';

u32 Size(size_t size) {
  return static_cast<u32>(size);
}

void TrimFront(FBL_String& text) {
  text.Erase(0, Size(std::min(text.View().find_first_not_of(kBlank), text.View().size())));
}

void TrimEnd(FBL_String& text) {
  text.Truncate(Size(text.View().find_last_not_of(kBlank) + 1));  // npos + 1 is 0
}

u64 LengthOfText(OBL_TextLengths& lengths) {
  return lengths.Text(0);
}

// ---- One text

FBL_String Lower(OBL_TextCall& call) {
  return std::move(call.Text(0, call.GetLimit()).ToLower());
}

FBL_String Upper(OBL_TextCall& call) {
  return std::move(call.Text(0, call.GetLimit()).ToUpper());
}

FBL_String Reverse(OBL_TextCall& call) {
  FBL_String text = call.Text(0, call.GetReadLimit());
  std::reverse(text.Data(), text.Data() + text.Length());
  return text;
}

FBL_String LTrim(OBL_TextCall& call) {
  FBL_String text = call.Text(0, call.GetReadLimit());
  TrimFront(text);
  return text;
}

FBL_String RTrim(OBL_TextCall& call) {
  FBL_String text = call.Text(0, call.GetLimit());
  TrimEnd(text);
  return text;
}

FBL_String Trim(OBL_TextCall& call) {
  FBL_String text = LTrim(call);
  text.Truncate(call.GetLimit());  // the blanks that this leaves at the end go too
  TrimEnd(text);
  return text;
}

// ---- Parts by count and position

FBL_String Left(OBL_TextCall& call) {
  const i32 count = call.Long(1);
  if (count < 0) return {};
  return call.Text(0, std::min(call.GetLimit(), static_cast<u32>(count)));
}

FBL_String Right(OBL_TextCall& call) {
  const FBL_String text = call.Text(0);
  const i32 count = call.Long(1);
  if (count < 0) return {};
  return text.Right(std::min(call.GetLimit(), static_cast<u32>(count)));
}

u64 LengthOfEnd(OBL_TextLengths& lengths) {
  const u64 text = lengths.Text(0);
  return lengths.IsConstant(1) ? std::min(text, lengths.Number(1)) : text;
}

FBL_String SubStr(OBL_TextCall& call) {
  const i32 position = call.Long(1);
  if (position < 1) return {};
  u32 count = call.GetLimit();
  if (call.GetArgumentCount() > 2) {
    const i32 wanted = call.Long(2);
    if (wanted < 1) return {};
    count = std::min(count, static_cast<u32>(wanted));
  }
  const u32 start = static_cast<u32>(position) - 1;
  const bool isBuffer = call.GetForm() == OBL_TextCall::kBuffer;
  const FBL_String text =
      call.Text(0, isBuffer ? ClampLength(u64{start} + count) : OBL_TextCall::kUnlimited);
  return FBL_String(text, start, count);
}

u64 LengthOfSubStr(OBL_TextLengths& lengths) {
  const u64 text = lengths.Text(0);
  const u64 position = lengths.Number(1);
  const u64 count = lengths.GetArgumentCount() > 2 ? lengths.Number(2) : text;
  return position == 0 || position > text ? 0 : std::min(text - (position - 1), count);
}

// ---- Parts by the characters at the front

template <bool isWithin>
u32 CountSpan(const FBL_String& text, const FBL_String& set) {
  const std::string_view view = text;
  const size_t end = isWithin ? view.find_first_not_of(set) : view.find_first_of(set);
  return Size(std::min(end, view.size()));
}

template <bool isWithin>
FBL_String Head(OBL_TextCall& call) {
  FBL_String text = call.Text(0, call.GetLimit());
  const FBL_String set = call.Text(1);
  text.Truncate(CountSpan<isWithin>(text, set));
  return text;
}

template <bool isWithin>
FBL_String Tail(OBL_TextCall& call) {
  FBL_String text = call.Text(0, call.GetReadLimit());
  const FBL_String set = call.Text(1);
  text.Erase(0, CountSpan<isWithin>(text, set));
  return text;
}

// ---- Longer texts

// Copies of a text, the last one cut.
FBL_String Copies(std::string_view text, u32 length) {
  if (text.empty() || length == 0) return {};
  if (text.size() == 1) return FBL_String(length, text[0]);
  FBL_String copies;
  copies.Reserve(length);
  copies.Append(text.substr(0, length));
  while (copies.Length() < length) {
    copies.Append(copies.View().substr(0, length - copies.Length()));
  }
  return copies;
}

template <bool isInFront>
FBL_String Pad(OBL_TextCall& call) {
  const i32 length = call.Long(1);
  if (length <= 0) return {};
  FBL_String text = call.Text(0);
  const FBL_String fill = call.Text(2);
  const u32 target = std::min(call.GetLimit(), static_cast<u32>(length));
  if (call.IsNull() || text.Length() >= target) return text;
  const FBL_String padding = Copies(fill, target - text.Length());
  text.Insert(padding, isInFront ? 0 : text.Length());
  return text;
}

u64 LengthOfPad(OBL_TextLengths& lengths) {
  return std::max(lengths.Text(0), lengths.Number(1));
}

FBL_String Space(OBL_TextCall& call) {
  const i32 count = call.Long(0);
  return Copies({&kBlank, 1}, std::min(call.GetLimit(), static_cast<u32>(std::max(0, count))));
}

u64 LengthOfSpace(OBL_TextLengths& lengths) {
  return lengths.Number(0);
}

FBL_String Repeat(OBL_TextCall& call) {
  const i32 count = call.Long(1);
  // A string object is NULL for a NULL text even when there is nothing to repeat.
  if (count <= 0 && call.GetForm() == OBL_TextCall::kBuffer) return {};
  const FBL_String text = call.Text(0, call.GetLimit());
  const u64 length = u64{text.Length()} * static_cast<u32>(std::max(0, count));
  return Copies(text, std::min(call.GetLimit(), ClampLength(length)));
}

u64 LengthOfRepeat(OBL_TextLengths& lengths) {
  return lengths.Text(0) * lengths.Number(1);
}

FBL_String Concat(OBL_TextCall& call) {
  const u32 limit = call.GetLimit();
  std::string text;
  for (u32 i = 0; i < call.GetArgumentCount() && !call.IsNull(); ++i) {
    if (call.GetForm() == OBL_TextCall::kBuffer) {
      // All are asked, for a NULL among them.
      text += call.Text(i, limit - Size(text.size())).View();
    } else {
      text += call.Text(i, limit).View();
      if (text.size() > limit) break;
    }
  }
  return std::string_view(text);
}

u64 LengthOfConcat(OBL_TextLengths& lengths) {
  u64 length = 0;
  for (u32 i = 0; i < lengths.GetArgumentCount(); ++i) length += lengths.Text(i);
  return length;
}

// ---- Changed texts

FBL_String Replace(OBL_TextCall& call) {
  const u32 limit = call.GetLimit();
  const FBL_String source = call.Text(0, limit);
  const FBL_String search = call.Text(1);
  std::string_view rest = source;
  size_t found = rest.find(search);
  if (search.IsEmpty() || found == std::string_view::npos) return source;
  const FBL_String replacement = call.Text(2);

  std::string text;
  while (found != std::string_view::npos && text.size() < limit) {
    text += rest.substr(0, found);
    text += replacement.View();
    rest.remove_prefix(found + search.Length());
    // What a longer replacement pushes out of a buffer is gone before the search goes on.
    if (call.GetForm() == OBL_TextCall::kBuffer) {
      rest = rest.substr(0, limit - std::min<size_t>(limit, text.size()));
    }
    found = rest.find(search);
  }
  text += rest;
  return std::string_view(text);
}

u64 LengthOfReplace(OBL_TextLengths& lengths) {
  const u64 text = lengths.Text(0);
  const u64 search = lengths.Text(1);
  const u64 replacement = lengths.Text(2);
  // Only of a constant is this the length that it really has.
  if (!lengths.IsConstant(1)) return text * std::max<u64>(1, replacement);
  if (search == 0 || replacement <= search) return text;
  return text + text / search * (replacement - search);
}

FBL_String Insert(OBL_TextCall& call) {
  const bool isBuffer = call.GetForm() == OBL_TextCall::kBuffer;
  FBL_String text = call.Text(0, call.GetLimit());
  const i32 position = call.Long(1);
  if (position < 1 || static_cast<u32>(position) > text.Length()) return isBuffer ? text : "";
  const i32 wanted = call.Long(2);
  if (wanted < 0) return isBuffer ? text : "";

  const u32 start = static_cast<u32>(position) - 1;
  const u32 count = std::min(static_cast<u32>(wanted), text.Length() - start);
  const FBL_String inserted = call.Text(3, count);
  if (!isBuffer) return text.Insert(inserted, start);
  std::memcpy(text.Data() + start, inserted.CString(), inserted.Length());
  return text;
}

u64 LengthOfInsert(OBL_TextLengths& lengths) {
  return lengths.Text(0) + (lengths.IsConstant(2) ? lengths.Number(2) : lengths.Text(3));
}

}  // namespace

const OBL_TextFunction kLower{Lower, LengthOfText};
const OBL_TextFunction kUpper{Upper, LengthOfText};
const OBL_TextFunction kReverse{Reverse, LengthOfText};
const OBL_TextFunction kLTrim{LTrim, LengthOfText};
const OBL_TextFunction kRTrim{RTrim, LengthOfText};
const OBL_TextFunction kTrim{Trim, LengthOfText};
const OBL_TextFunction kLeft{Left, LengthOfEnd};
const OBL_TextFunction kRight{Right, LengthOfEnd};
const OBL_TextFunction kSubStr{SubStr, LengthOfSubStr};
const OBL_TextFunction kHeadWithin{Head<true>, LengthOfText};
const OBL_TextFunction kHeadOutside{Head<false>, LengthOfText};
const OBL_TextFunction kTailWithin{Tail<true>, LengthOfText};
const OBL_TextFunction kTailOutside{Tail<false>, LengthOfText};
const OBL_TextFunction kLPad{Pad<true>, LengthOfPad};
const OBL_TextFunction kRPad{Pad<false>, LengthOfPad};
const OBL_TextFunction kSpace{Space, LengthOfSpace};
const OBL_TextFunction kRepeat{Repeat, LengthOfRepeat};
const OBL_TextFunction kConcat{Concat, LengthOfConcat};
const OBL_TextFunction kReplace{Replace, LengthOfReplace};
const OBL_TextFunction kInsert{Insert, LengthOfInsert};
