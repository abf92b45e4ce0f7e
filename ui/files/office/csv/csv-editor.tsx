import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { ViewedFile } from "../../viewers/viewed-file.ts";
import { LoadedFile } from "../office-file.tsx";
import { SpreadsheetEditor } from "../spreadsheet/spreadsheet-editor.tsx";
import { csvDialect, readCsvSheet, writeCsvSheet } from "./csv-sheet.ts";

async function loadCsv({ appId, filePath }: ViewedFile) {
  const text = await ipcClient.app.readAppFile({ appId, filePath });
  const dialect = csvDialect(filePath, text);
  return { dialect, sheet: readCsvSheet(text, dialect) };
}

export default function CsvEditor(file: ViewedFile) {
  const { appId, filePath } = file;
  return (
    <LoadedFile file={file} load={loadCsv}>
      {({ dialect, sheet }) => (
        <SpreadsheetEditor
          fileLabel={filePath}
          initialSheets={[sheet]}
          allowMultipleSheets={false}
          allowFormatting={false}
          onSave={([edited = sheet]) =>
            ipcClient.app.editAppFile({ appId, filePath, content: writeCsvSheet(edited, dialect) })
          }
        />
      )}
    </LoadedFile>
  );
}
