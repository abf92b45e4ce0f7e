import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notBuiltYet } from "#host/core/not-built-yet.ts";

/** No model writes themes yet, so that there is none to choose and no image to keep for it. */
export function registerThemeGeneration(): void {
  registerContractHandler(templateContracts.getThemeGenerationModelOptions, () => []);
  for (const contract of [
    templateContracts.generateThemePrompt,
    templateContracts.generateThemeFromUrl,
    templateContracts.saveThemeImage,
    templateContracts.cleanupThemeImages,
  ]) {
    registerContractHandler(contract, () => notBuiltYet("Writing a theme with a model"));
  }
}
