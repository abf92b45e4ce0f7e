/*
 * Deletes a user's theme by its id; an id that matches no row changes nothing and raises no error.
 */
import { eq } from "drizzle-orm";
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { customThemes, db } from "#host/core/database/index.ts";

export function registerDeleteCustomTheme(): void {
  registerContractHandler(templateContracts.deleteCustomTheme, (_event, { id }) => {
    db.delete(customThemes).where(eq(customThemes.id, id)).run();
  });
}
