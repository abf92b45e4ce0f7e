import { existsSync } from "node:fs";
import { join } from "node:path";
import { importContracts } from "#bridge/contracts/import.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";

/** Tells whether a project says by which rules the model shall work on it. */
export function registerCheckAiRules(): void {
  registerContractHandler(importContracts.checkAiRules, (_event, { path }) => ({
    exists: existsSync(join(path, "AI_RULES.md")),
  }));
}
