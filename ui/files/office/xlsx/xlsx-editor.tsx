/*
 * Opens a workbook in an editor pane: the file is parsed to a tree, the sheets read from it fill a
 * session, and the editor shows that session once `EditedFile` has loaded it. The loader's closure
 * holds the parsed tree and first sheets for as long as the session lives, because saving and
 * encoding both rebuild the workbook from them plus the edited sheets and values.
 */
import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { ViewedFile } from "../../viewers/viewed-file.ts";
import { EditedFile } from "../edited-file.tsx";
import { parseOfficeFile } from "../office-file.tsx";
import type { LoadSession } from "../open-office-file.ts";
import { SpreadsheetSession } from "../spreadsheet/session.ts";
import { SpreadsheetEditor } from "../spreadsheet/spreadsheet-editor.tsx";
import { columnWidthsOf, readSheets, writeSheets } from "#bridge/shared/office/sheets/workbook.ts";

const loadWorkbook: LoadSession<SpreadsheetSession> = async (file, writeUnlessChanged, unsaved) => {
  const tree = await parseOfficeFile("xlsx", file, unsaved);
  const sheets = readSheets(tree);
  return new SpreadsheetSession({
    file,
    initialSheets: sheets,
    allowMultipleSheets: true,
    allowFormatting: true,
    columnWidths: Object.fromEntries(sheets.map((sheet) => [sheet.id, columnWidthsOf(sheet)])),
    // `writeSheets` runs inside the callback, so no workbook is built unless `writeUnlessChanged`
    // calls it.
    onSave: (edited, values) =>
      writeUnlessChanged((edits) =>
        ipcClient.office.writeXlsxFile({
          appId: file.appId,
          relPath: file.filePath,
          workbook: writeSheets(tree, sheets, edited, values),
          ...edits,
        }),
      ),
    encode: (edited, values) =>
      ipcClient.office.encodeFile({
        kind: "xlsx",
        tree: writeSheets(tree, sheets, edited, values),
      }),
    isEdited: unsaved !== undefined,
  });
};

export default function XlsxEditor(file: ViewedFile) {
  return (
    <EditedFile file={file} load={loadWorkbook}>
      {(session, onDiscard) => (
        <SpreadsheetEditor fileLabel={file.filePath} session={session} onDiscard={onDiscard} />
      )}
    </EditedFile>
  );
}
