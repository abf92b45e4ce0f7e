/*
 * Lists, creates, changes and deletes rows of the prompts table. Both writes that can set a slug
 * run inside one wrapper, which ties a clash on that column to a readable message.
 */
import { eq } from "drizzle-orm";
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { externalError } from "#bridge/shared/errors.ts";
import { db, prompts } from "#host/core/database/index.ts";
import { withUniqueValue } from "../unique-value.ts";

const withUniqueSlug = <T>(change: () => T): T =>
  withUniqueValue("prompts.slug", "A prompt with that slug already exists", change);

/** Handles the requests on the prompt library. */
export function registerPromptHandlers(): void {
  registerContractHandler(promptContracts.list, () => db.select().from(prompts).all());

  registerContractHandler(promptContracts.create, (_event, prompt) => {
    if (!prompt.title || !prompt.content) throw externalError("Title and content are required");
    return withUniqueSlug(() => db.insert(prompts).values(prompt).returning().get());
  });

  registerContractHandler(promptContracts.update, (_event, { id, ...changes }) => {
    // Only builds the statement; it runs inside the wrapper below, where a clash can be caught.
    // Drizzle skips undefined fields, so a request with just a description keeps the title.
    const update = db
      .update(prompts)
      .set({ ...changes, updatedAt: new Date() })
      .where(eq(prompts.id, id));
    withUniqueSlug(() => update.run());
  });

  registerContractHandler(promptContracts.delete, (_event, id) => {
    // An unknown id matches no row and changes nothing.
    db.delete(prompts).where(eq(prompts.id, id)).run();
  });
}
