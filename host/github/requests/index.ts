/*
 * Registers the repository and the collaborator handlers in one call.
 */
import { registerCollaboratorHandlers } from "./collaborators.ts";
import { registerRepoHandlers } from "./repos.ts";

export function registerGitHubHandlers(): void {
  registerRepoHandlers();
  registerCollaboratorHandlers();
}
