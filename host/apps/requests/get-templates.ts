/*
 * Answers the request for templates with the list that templateCatalog gives, neither filtered nor
 * altered here.
 */
import { templateContracts } from "#bridge/contracts/template.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { templateCatalog } from "../templates/catalog.ts";

export function registerGetTemplates(): void {
  registerContractHandler(templateContracts.getTemplates, () => templateCatalog.listAllTemplates());
}
