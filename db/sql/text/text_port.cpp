/*
 * Connects TextPort with the tasks: each of its three functions builds an exporter or importer,
 * runs it to its end and only then returns.
 */
#include "db/sql/text/text_port.h"

#include "db/sql/text/text_exporter.h"
#include "db/sql/text/text_importer.h"

void InitText() {
  TextPort.exportTable = [](OBL_I_Table& table, OBL_TextFile file) {
    FBL_TextExporter(table, std::move(file)).Run();
  };
  TextPort.exportRecords = [](const FBL_Set& records, const std::vector<FBL_BaseField*>& fields,
                              OBL_TextFile file) {
    FBL_TextExporter(records, fields, std::move(file)).Run();
  };
  TextPort.importRecords = [](const std::vector<FBL_BaseField*>& fields, OBL_TextFile file) {
    FBL_TextImporter importer(fields, std::move(file));
    importer.Run();
    // The set has to be moved out, as the importer ends here.
    return importer.TakeNewRecords();
  };
}
