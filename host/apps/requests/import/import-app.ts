/*
 * Runs an import and then marks the apps and chats as changed. The order matters: a failed import
 * throws first, so nothing is published for it.
 */
import { importContracts } from "#bridge/contracts/import.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { importProject } from "../../import-project.ts";

export function registerImportApp(): void {
  registerContractHandler(importContracts.importApp, async ({ sender }, request) => {
    const imported = await importProject(request);
    publishInvalidations([{ family: "apps" }, { family: "chats" }], sender);
    return imported;
  });
}
