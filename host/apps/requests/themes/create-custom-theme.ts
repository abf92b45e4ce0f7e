/*
 * Stores a user's theme as it was sent and answers with the inserted row, id included.
 */
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { customThemes, db } from "#host/core/database/index.ts";

export function registerCreateCustomTheme(): void {
  registerContractHandler(templateContracts.createCustomTheme, (_event, theme) =>
    db.insert(customThemes).values(theme).returning().get(),
  );
}
