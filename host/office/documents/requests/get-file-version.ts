import { hash } from "node:crypto";
import { officeContracts } from "#bridge/contracts/office.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { readOfficeFile } from "./read-office-file.ts";

export function registerGetOfficeFileVersion(): void {
  // Not the time of the last write: git rewrites files that have not changed.
  registerContractHandler(officeContracts.getFileVersion, async (_event, file) => {
    const bytes = await readOfficeFile(file);
    return bytes && hash("sha256", bytes);
  });
}
