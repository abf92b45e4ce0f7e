/*
 * Opens a CSV file as a workbook of one sheet and writes it back as text. `EditedFile` gets the
 * loader and hands the session to the spreadsheet editor. The dialect is found once, from the text
 * that is loaded, and then serves reading, typed cells and saving alike, so that they agree on the
 * signs of the file.
 */
import type { WorkbookValues } from "#bridge/shared/office/formula/recalculate.ts";
import type { Workbook } from "#bridge/shared/office/formula/sheet.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { ViewedFile } from "../../viewers/viewed-file.ts";
import { EditedFile } from "../edited-file.tsx";
import type { LoadSession } from "../open-office-file.ts";
import { SpreadsheetSession } from "../spreadsheet/session.ts";
import { SpreadsheetEditor } from "../spreadsheet/spreadsheet-editor.tsx";
import { csvDialect, readCsvSheet, readTypedAmount, writeCsvSheet } from "./csv-sheet.ts";

const loadCsv: LoadSession<SpreadsheetSession> = async (file, writeUnlessChanged, unsaved) => {
  // Unsaved text wins over the file, even if it is empty, and the session then starts as edited.
  const text = unsaved ?? (await ipcClient.app.readAppFile(file));
  const dialect = csvDialect(file.filePath, text);
  const sheet = readCsvSheet(text, dialect);
  // An empty workbook falls back to the sheet as it was read.
  const write = ([edited = sheet]: Workbook, values: WorkbookValues) =>
    writeCsvSheet(edited, values.get(edited.id) ?? [], dialect);
  return new SpreadsheetSession({
    file,
    initialSheets: [sheet],
    allowMultipleSheets: false,
    allowFormatting: false,
    readTyped: (typed) => readTypedAmount(typed, dialect),
    onSave: (edited, values) =>
      writeUnlessChanged((edits) =>
        ipcClient.app.editAppFile({ ...file, ...edits, content: write(edited, values) }),
      ),
    encode: async (edited, values) => write(edited, values),
    isEdited: unsaved !== undefined,
  });
};

export default function CsvEditor(file: ViewedFile) {
  return (
    <EditedFile file={file} load={loadCsv}>
      {(session, onDiscard) => (
        <SpreadsheetEditor fileLabel={file.filePath} session={session} onDiscard={onDiscard} />
      )}
    </EditedFile>
  );
}
