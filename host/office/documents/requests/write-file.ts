import { officeContracts } from "#bridge/contracts/office.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { followProjectLink } from "#host/apps/files/linked-file.ts";
import { saveEditedFile } from "#host/apps/files/save-file.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import { generateOfficeDocument, generateOfficeWorkbook } from "../codec/index.ts";
import type { RequestedFile } from "./read-office-file.ts";

/** The contracts leave the trees to the codec, which fails on one that it cannot write. */
export function registerWriteOfficeFiles(): void {
  registerContractHandler(officeContracts.writeDocxFile, async (_event, { document, ...file }) =>
    writeAppFileAndStage(file, await generateOfficeDocument(document as DocumentTree)),
  );
  registerContractHandler(officeContracts.writeXlsxFile, async (_event, { workbook, ...file }) =>
    writeAppFileAndStage(file, await generateOfficeWorkbook(workbook as WorkbookTree)),
  );
}

async function writeAppFileAndStage(file: RequestedFile, bytes: Uint8Array) {
  const { appId, filePath } = await followProjectLink({
    appId: file.appId,
    filePath: file.relPath,
  });
  return writeInFolder(appId, "office-write-file", async (folder) => {
    await saveEditedFile(
      { appId, folder, sandboxes: { scheduleCloudSandboxSync } },
      filePath,
      bytes,
    );
    return {};
  });
}
