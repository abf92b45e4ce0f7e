/*
 * Answers the request to update a prompt: the id picks the row, and the other fields overwrite it
 * along with a fresh update time.
 */
import { eq } from "drizzle-orm";
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { db, prompts } from "#host/core/database/index.ts";
import { withUniqueSlug } from "./unique-slug.ts";

export function registerUpdatePrompt(): void {
  registerContractHandler(promptContracts.update, (_event, { id, ...changes }) => {
    const update = db
      .update(prompts)
      .set({ ...changes, updatedAt: new Date() })
      .where(eq(prompts.id, id));
    // Building the statement above runs nothing; it executes here, inside the callback, so a slug
    // conflict arises within the wrapper.
    withUniqueSlug(() => update.run());
  });
}
