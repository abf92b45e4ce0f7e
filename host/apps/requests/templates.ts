/*
 * Lists the templates and applies one to an app, handing the work to the catalog and to
 * `applyAppTemplate`.
 */
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { AppServices } from "../services.ts";
import { applyAppTemplate } from "../templates/apply-template.ts";
import { templateCatalog } from "../templates/catalog.ts";

export function registerTemplates(services: AppServices): void {
  registerContractHandler(templateContracts.getTemplates, () => templateCatalog.listAllTemplates());
  registerContractHandler(templateContracts.applyAppTemplate, async (_event, input) => {
    // Awaited first, so that the template is not applied before this has finished; if it fails,
    // nothing is applied.
    await services.returnToBranch(input.appId);
    return applyAppTemplate(services, input);
  });
}
