/*
 * Opens an office file for editing, from the unsaved bytes if the request brings them, else from
 * the project.
 */
import { officeContracts } from "#bridge/contracts/office.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { officeKindOf } from "../codec/index.ts";
import { parseOfficeFile } from "../parsing/parse-office-file.ts";
import { readOfficeFile } from "./read-office-file.ts";

export function registerParseOfficeFile(): void {
  registerContractHandler(officeContracts.parseFile, async (_event, { unsaved, ...file }) => {
    const kind = officeKindOf(file.relPath);
    const edited = unsaved === undefined ? undefined : Buffer.from(unsaved, "base64");
    // Without a kind, nothing is read. A buffer of no bytes is still truthy, so an empty file goes
    // on to the parser.
    const bytes = kind && (edited ?? (await readOfficeFile(file)));
    return bytes ? { kind, data: await parseOfficeFile(kind, bytes, "tree to edit") } : null;
  });
}
