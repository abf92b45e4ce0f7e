/*
 * Answers the request to delete a prompt by its id; an id without a row changes nothing and raises
 * no error.
 */
import { eq } from "drizzle-orm";
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { db, prompts } from "#host/core/database/index.ts";

export function registerDeletePrompt(): void {
  registerContractHandler(promptContracts.delete, (_event, id) => {
    db.delete(prompts).where(eq(prompts.id, id)).run();
  });
}
