import { ipcClient } from "#bridge/window/ipc-client.ts";
import type { ViewedFile } from "../../viewers/viewed-file.ts";
import { LoadedFile, parseOfficeFile } from "../office-file.tsx";
import { SpreadsheetEditor } from "../spreadsheet/spreadsheet-editor.tsx";
import { readSheets, writeSheets } from "./workbook.ts";

async function loadWorkbook(file: ViewedFile) {
  const tree = await parseOfficeFile("xlsx", file);
  return { tree, sheets: readSheets(tree) };
}

export default function XlsxEditor(file: ViewedFile) {
  const { appId, filePath } = file;
  return (
    <LoadedFile file={file} load={loadWorkbook}>
      {({ tree, sheets }) => (
        <SpreadsheetEditor
          fileLabel={filePath}
          initialSheets={sheets}
          allowMultipleSheets
          allowFormatting
          onSave={(edited) =>
            ipcClient.office.writeXlsxFile({
              appId,
              relPath: filePath,
              workbook: writeSheets(tree, sheets, edited),
            })
          }
        />
      )}
    </LoadedFile>
  );
}
