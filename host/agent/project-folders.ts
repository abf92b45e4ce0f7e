/** Dependencies, build output and the application's own state: nothing that a model should read. */
export const projectTreeSkippedFolders: ReadonlySet<string> = new Set([
  "node_modules",
  ".git",
  ".next",
  "dist",
  "build",
  "coverage",
  ".velkrinStudio",
]);
