import { registerAppTheme } from "./app-theme.ts";
import { registerCreateCustomTheme } from "./create-custom-theme.ts";
import { registerDeleteCustomTheme } from "./delete-custom-theme.ts";
import { registerGetThemes } from "./get-themes.ts";
import { registerThemeGeneration } from "./theme-generation.ts";
import { registerUpdateCustomTheme } from "./update-custom-theme.ts";

/** Handles the requests on the design instructions that the model follows in an app. */
export function registerThemeHandlers(): void {
  registerGetThemes();
  registerAppTheme();
  registerCreateCustomTheme();
  registerUpdateCustomTheme();
  registerDeleteCustomTheme();
  registerThemeGeneration();
}
