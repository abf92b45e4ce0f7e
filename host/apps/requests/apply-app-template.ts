/*
 * Binds the request to apply an app template to applyAppTemplate, handing over the shared services
 * and the input as they came.
 */
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { AppServices } from "../services.ts";
import { applyAppTemplate } from "../templates/apply-template.ts";

export function registerApplyAppTemplate(services: AppServices): void {
  registerContractHandler(templateContracts.applyAppTemplate, (_event, input) =>
    applyAppTemplate(services, input),
  );
}
