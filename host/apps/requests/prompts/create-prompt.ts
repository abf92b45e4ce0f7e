/*
 * Answers the request to create a prompt: it checks the input, inserts the row and returns that
 * row as the database stored it.
 */
import { promptContracts } from "#bridge/contracts/prompt.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { db, prompts } from "#host/core/database/index.ts";
import { withUniqueSlug } from "./unique-slug.ts";

export function registerCreatePrompt(): void {
  registerContractHandler(promptContracts.create, (_event, prompt) => {
    // An empty string is refused like an absent value, while one of spaces alone passes.
    if (!prompt.title || !prompt.content)
      throw new VelkrinStudioError("Title and content are required", ErrorKind.External);
    return withUniqueSlug(() => db.insert(prompts).values(prompt).returning().get());
  });
}
