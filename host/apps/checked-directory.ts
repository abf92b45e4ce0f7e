import { statSync } from "node:fs";
import { isAbsolute, resolve } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** Refuses a path from a window that is not the absolute path of a folder. */
export function checkedDirectory(path: string): string {
  if (!isAbsolute(path))
    throw new VelkrinStudioError("Directory path must be absolute", ErrorKind.Validation);
  if (!statSync(path, { throwIfNoEntry: false })?.isDirectory())
    throw new VelkrinStudioError("Selected path is not a directory", ErrorKind.Validation);
  return resolve(path);
}
