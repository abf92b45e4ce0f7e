/*
 * Registers the handlers for listing, creating, updating and deleting prompts in one call; each
 * sets up its own contract, independent of the others.
 */
import { registerCreatePrompt } from "./create-prompt.ts";
import { registerDeletePrompt } from "./delete-prompt.ts";
import { registerListPrompts } from "./list-prompts.ts";
import { registerUpdatePrompt } from "./update-prompt.ts";

/** Handles the requests on the prompt library. */
export function registerPromptHandlers(): void {
  registerListPrompts();
  registerCreatePrompt();
  registerUpdatePrompt();
  registerDeletePrompt();
}
