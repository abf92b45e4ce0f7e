/*
 * Changes a user's theme and answers with the row as it is afterwards.
 */
import { eq } from "drizzle-orm";
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { customThemes, db } from "#host/core/database/index.ts";

export function registerUpdateCustomTheme(): void {
  registerContractHandler(templateContracts.updateCustomTheme, (_event, { id, ...changes }) => {
    // Only the fields that were sent are set, along with the time of the change; `id` serves to
    // find the row.
    const update = db
      .update(customThemes)
      .set({ ...changes, updatedAt: new Date() })
      .where(eq(customThemes.id, id));
    const theme = update.returning().get();
    // No returned row means that no theme has this id.
    if (!theme) throw new VelkrinStudioError("Theme not found", ErrorKind.NotFound);
    return theme;
  });
}
