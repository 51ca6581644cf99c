#include "ir/link_names.h"

#include "script_base/check.h"

ScriptString MangleParameterType(const ScriptString& name, const TypeDescriptor& type) {
  ScriptString mangled = name;
  if (name.View().find('%') == std::string_view::npos) mangled.Append("%");
  const bool isArray = type.Is(TypeKind::kArray);
  if (isArray) mangled.Append("A");
  switch (isArray ? type.elementKind : type.ValueKind()) {
    case TypeKind::kBoolean:
      mangled.Append("b");
      break;
    case TypeKind::kInteger:
      mangled.Append("i");
      break;
    case TypeKind::kSingle:
      mangled.Append("f");
      break;
    case TypeKind::kDouble:
      mangled.Append("d");
      break;
    case TypeKind::kString:
      mangled.Append("s");
      break;
    case TypeKind::kColor:
      mangled.Append("c");
      break;
    case TypeKind::kObject: {
      const ScriptString className = type.GetClassName();
      mangled.Append("o<");
      mangled.Append(className.IsEmpty() ? "Object" : className.View());
      mangled.Append(">");
      break;
    }
    default:
      Check(false, "NameMangler");
  }
  mangled.SetEncoding(DefaultEncoding);
  return mangled;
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
  const auto start = static_cast<std::int32_t>(name.View().rfind('.') + 1);  // 0 without a point
  return ScriptStringConcat(
      ScriptStringConcat(ScriptStringLeft(name, start), ScriptStringConcat(tag, "#")),
      ScriptStringMidFrom(name, start));
}

ScriptString InsertHashMark(const ScriptString& name) {
  return InsertQualifier(name, {});
}
