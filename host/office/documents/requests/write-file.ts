/*
 * Registers the handlers for three office contracts that turn a document or workbook tree into
 * file bytes. One returns the bytes as base64 for a draft and writes no project file. The other
 * two hand them to saveOfficeFile, which looks up where the requested file really lives and saves
 * inside that app's folder. Encoding comes first, so a tree that the codec fails on stops the
 * request before a folder or file is involved.
 */
import { officeContracts } from "#bridge/contracts/office.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { validationError } from "#bridge/shared/errors.ts";
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { followProjectLink } from "#host/apps/files/linked-file.ts";
import { type EditedFile, saveEditedFile } from "#host/apps/files/save-file.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { tellRunningApp } from "#host/runner/servers/tell-running-app.ts";
import { generateOfficeDocument, generateOfficeWorkbook } from "../codec/index.ts";
import type { RequestedFile } from "./read-office-file.ts";

/** Drafts are read at each start, which a larger one would hold up. */
const largestDraft = 50 * 1024 ** 2;

/** The contracts leave the trees to the codec, which fails on one that it cannot write. */
export function registerWriteOfficeFiles(): void {
  // A kind other than "docx" takes the workbook path, so a third kind would need its own branch
  // here.
  registerContractHandler(officeContracts.encodeFile, async (_event, { kind, tree }) => {
    const bytes =
      kind === "docx"
        ? await generateOfficeDocument(tree as DocumentTree)
        : await generateOfficeWorkbook(tree as WorkbookTree);
    // The limit applies to the raw bytes, and a file of exactly 52,428,800 bytes still passes.
    // Base64 adds a third, so the returned string can reach about 69.9 million characters.
    if (bytes.length > largestDraft)
      throw validationError("It is too large to be kept as a draft.");
    return Buffer.from(bytes).toString("base64");
  });
  registerContractHandler(officeContracts.writeDocxFile, async (_event, { document, ...file }) =>
    saveOfficeFile(file, await generateOfficeDocument(document as DocumentTree)),
  );
  registerContractHandler(officeContracts.writeXlsxFile, async (_event, { workbook, ...file }) =>
    saveOfficeFile(file, await generateOfficeWorkbook(workbook as WorkbookTree)),
  );
}

async function saveOfficeFile(
  { appId: requestedAppId, relPath, seen }: RequestedFile & Pick<EditedFile, "seen">,
  content: Uint8Array,
) {
  const file = { appId: requestedAppId, filePath: relPath };
  // From here on, the app and path returned by the lookup replace the requested ones. They belong
  // together: mixing requestedAppId with the new path could address a file in the wrong app.
  const { appId, filePath: path } = await followProjectLink(file);
  return writeInFolder(appId, "office-write-file", (folder) =>
    saveEditedFile({ appId, folder, tellRunningApp }, { path, content, seen }),
  );
}
