import { eq } from "drizzle-orm";
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notFoundError, preconditionError } from "#bridge/shared/errors.ts";
import { customThemes, db } from "#host/core/database/index.ts";
import { loadApp, updateApp } from "../app-records.ts";
import { builtInThemes } from "../built-in-themes.ts";

/** Handles the requests on the design instructions that the model follows in an app. */
export function registerThemeHandlers(): void {
  registerContractHandler(templateContracts.getThemes, () => [...builtInThemes]);
  registerContractHandler(templateContracts.getCustomThemes, () =>
    db.select().from(customThemes).all(),
  );

  // The theme that the next turns of an app's chats follow.
  registerContractHandler(
    templateContracts.getAppTheme,
    (_event, { appId }) => loadApp(appId).themeId,
  );
  registerContractHandler(templateContracts.setAppTheme, (_event, { appId, themeId }) => {
    loadApp(appId);
    updateApp(appId, { themeId });
  });

  registerContractHandler(templateContracts.createCustomTheme, (_event, theme) =>
    db.insert(customThemes).values(theme).returning().get(),
  );
  registerContractHandler(templateContracts.updateCustomTheme, (_event, { id, ...changes }) => {
    const update = db
      .update(customThemes)
      .set({ ...changes, updatedAt: new Date() })
      .where(eq(customThemes.id, id));
    const theme = update.returning().get();
    if (!theme) throw notFoundError("Theme not found");
    return theme;
  });
  registerContractHandler(templateContracts.deleteCustomTheme, (_event, { id }) => {
    db.delete(customThemes).where(eq(customThemes.id, id)).run();
  });

  // No model writes themes yet, so that there is none to choose and no image to keep for it.
  registerContractHandler(templateContracts.getThemeGenerationModelOptions, () => []);
  for (const contract of [
    templateContracts.generateThemePrompt,
    templateContracts.generateThemeFromUrl,
    templateContracts.saveThemeImage,
    templateContracts.cleanupThemeImages,
  ]) {
    registerContractHandler(contract, () => {
      throw preconditionError("Writing a theme with a model is not available.");
    });
  }
}
