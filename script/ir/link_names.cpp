/*
 * Composes link names purely from strings, without looking at scopes or symbols. A function's name
 * grows by one call for each parameter, in their order, while the other functions put qualifiers
 * and marks before or between the parts.
 */
#include "script/ir/link_names.h"

#include "script/base/check.h"

ScriptString MangleParameterType(ScriptString name, const TypeDescriptor& type) {
  // Only the first parameter adds the mark: C.Foo becomes C.Foo%i, then C.Foo%iAs. A function
  // without parameters has none.
  if (name.View().find('%') == std::string_view::npos) name.Append("%");
  const bool isArray = type.Is(TypeKind::kArray);
  if (isArray) name.Append("A");
  // An array is coded by its elements behind the A. Kinds without a code, such as none, fail the
  // check below.
  switch (isArray ? type.elementKind : type.ValueKind()) {
    case TypeKind::kBoolean:
      name.Append("b");
      break;
    case TypeKind::kInteger:
      name.Append("i");
      break;
    case TypeKind::kSingle:
      name.Append("f");
      break;
    case TypeKind::kDouble:
      name.Append("d");
      break;
    case TypeKind::kString:
      name.Append("s");
      break;
    case TypeKind::kColor:
      name.Append("c");
      break;
    case TypeKind::kObject: {
      const ScriptString className = type.GetClassName();
      // The brackets keep the letters of a class name apart from the codes that follow.
      name.Append("o<");
      name.Append(className.IsEmpty() ? "Object" : className.View());
      name.Append(">");
      break;
    }
    default:
      Check(false, "NameMangler");
  }
  name.SetEncoding(DefaultEncoding);
  return name;
}

ScriptString MangleMemberName(const ScriptString& qualifier, const ScriptString& name) {
  if (qualifier.IsEmpty()) return name;
  return ScriptStringConcat(ScriptStringConcat(qualifier, "."), name);
}

ScriptString MangleDestructorName(const ScriptString& name) {
  return ScriptStringConcat("~", name);
}

ScriptString MangleInterfaceMember(const ScriptString& a, const ScriptString& b) {
  return ScriptStringConcat(ScriptStringConcat(a, ":"), b);
}

ScriptString InsertQualifier(const ScriptString& name, const ScriptString& tag) {
  // For A.B.c the last point is at 3, so start is 4 and the parts are A.B. and c. Without a point,
  // npos + 1 wraps round to 0 and the tag goes to the front.
  const auto start = static_cast<std::int32_t>(name.View().rfind('.') + 1);  // 0 without a point
  return ScriptStringConcat(
      ScriptStringConcat(ScriptStringLeft(name, start), ScriptStringConcat(tag, "#")),
      ScriptStringMidFrom(name, start));
}

ScriptString InsertHashMark(const ScriptString& name) {
  return InsertQualifier(name, {});
}
