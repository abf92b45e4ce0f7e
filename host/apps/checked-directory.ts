import { statSync } from "node:fs";
import { isAbsolute, resolve } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";

/** Refuses a path from a window that is not the absolute path of a folder. */
export function checkedDirectory(path: string): string {
  if (!isAbsolute(path)) throw validationError("Directory path must be absolute");
  if (!statSync(path, { throwIfNoEntry: false })?.isDirectory())
    throw validationError("Selected path is not a directory");
  return resolve(path);
}
