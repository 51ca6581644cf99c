#include "text/record_view.h"

#include "base/error.h"

OBL_BaseObject& GetBaseObject(const FBL_BaseField& field) {
  auto* const table = dynamic_cast<OBL_ObjectTable*>(field.GetTable());
  if (!table) throw xFBL_Exception(kErrorAssertionNull);
  return table->GetOwner();
}

OBL_RecordView::OBL_RecordView(const std::vector<FBL_BaseField*>& fields) {
  for (FBL_BaseField* const field : fields) {
    mViews.push_back(std::make_unique<SQL_FieldView>(GetBaseObject(*field), *field));
    mFields.push_back(&mViews.back()->Get());
  }
}

void OBL_RecordView::GoTo(RecID record) {
  for (const auto& view : mViews) {
    try {
      view->Load(record);
    } catch (const xFBL_Exception&) {
      view->Get().SetBlank();
    }
  }
}
