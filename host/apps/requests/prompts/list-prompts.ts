/*
 * Answers the list request with every row of the prompts table, whole and in no promised order.
 */
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { db, prompts } from "#host/core/database/index.ts";

export function registerListPrompts(): void {
  registerContractHandler(promptContracts.list, () => db.select().from(prompts).all());
}
