import { readFile } from "node:fs/promises";
import { officeContracts } from "#bridge/contracts/office.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { findApp } from "#host/apps/app-records.ts";
import { locateEntry } from "#host/apps/files/locate-entry.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { officeKindOf, officeParsers } from "../codec/index.ts";

export function registerParseOfficeFile(): void {
  registerContractHandler(officeContracts.parseFile, async (_event, { appId, relPath }) => {
    const app = findApp(appId);
    const kind = officeKindOf(relPath);
    if (!app || !kind) return null;
    try {
      const { fullPath } = await locateEntry(resolveAppDirectory(app), relPath);
      return { kind, data: await officeParsers[kind](await readFile(fullPath)) };
    } catch (error) {
      if (isMissing(error)) return null;
      throw error;
    }
  });
}
