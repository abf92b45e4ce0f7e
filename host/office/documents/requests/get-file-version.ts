import { officeContracts } from "#bridge/contracts/office.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { fileVersionOf } from "#host/apps/files/save-file.ts";
import { readOfficeFile } from "./read-office-file.ts";

export function registerGetOfficeFileVersion(): void {
  // Not the time of the last write: git rewrites files that have not changed.
  registerContractHandler(officeContracts.getFileVersion, async (_event, file) => {
    const bytes = await readOfficeFile(file);
    return bytes && fileVersionOf(bytes);
  });
}
