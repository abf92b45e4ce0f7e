import { validationError } from "#bridge/shared/errors.ts";

/** The folder of a project that is a repository. */
export interface Repository {
  path: string;
}

/** Git speaks of paths with forward slashes on every platform. */
export function toGitPath(path: string): string {
  return path.replaceAll("\\", "/");
}

/** Refuses the name of a branch, a commit or another ref that git would read as an option. */
export function safeRef(ref: string): string {
  if (ref === "" || ref.startsWith("-") || ref.includes("\0")) {
    throw validationError(`Invalid git reference: "${ref}"`);
  }
  return ref;
}
