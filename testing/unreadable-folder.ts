import { mkdirSync, renameSync } from "node:fs";
import { join } from "node:path";

/** Adds a folder that cannot be read. Permissions don't stop a superuser, but too long a path does. */
export function addUnreadableFolder(parent: string): void {
  const deep = (start: string) => join(parent, start, ...Array<string>(9).fill("d".repeat(250)));
  for (const start of ["unreadable", "moved"]) mkdirSync(deep(start), { recursive: true });
  renameSync(join(parent, "moved"), join(deep("unreadable"), "moved"));
}
