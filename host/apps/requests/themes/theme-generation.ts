import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** No model writes themes yet, so that there is none to choose and no image to keep for it. */
export function registerThemeGeneration(): void {
  registerContractHandler(templateContracts.getThemeGenerationModelOptions, () => []);
  for (const contract of [
    templateContracts.generateThemePrompt,
    templateContracts.generateThemeFromUrl,
    templateContracts.saveThemeImage,
    templateContracts.cleanupThemeImages,
  ]) {
    registerContractHandler(contract, () => {
      const message = "Writing a theme with a model is not available.";
      throw new VelkrinStudioError(message, ErrorKind.Precondition);
    });
  }
}
