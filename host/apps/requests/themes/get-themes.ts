/*
 * Serves the built-in themes and the users' own as two separate lists.
 */
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { customThemes, db } from "#host/core/database/index.ts";
import { builtInThemes } from "../../built-in-themes.ts";

export function registerGetThemes(): void {
  // A copy, so that changing the answer can't alter the shared list.
  registerContractHandler(templateContracts.getThemes, () => [...builtInThemes]);
  registerContractHandler(templateContracts.getCustomThemes, () =>
    db.select().from(customThemes).all(),
  );
}
