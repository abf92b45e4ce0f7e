import { isAbsolute, relative } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { isInsideAppsFolder } from "#host/core/folders.ts";

/**
 * Models also name a file from the root of the disk, or begin with a slash that means the app. The
 * app may have been moved since they saw its folder.
 */
export function fromAppRoot(appPath: string, path: string): string {
  if (isAbsolute(path) && isWithin(appPath, path)) return relative(appPath, path);
  if (isAbsolute(path) && isInsideAppsFolder(path))
    throw validationError(
      `${path} is not in this app's folder. Name files from that folder, such as src/App.tsx`,
    );
  // The form in which a prompt mentions an app.
  if (path.startsWith("@app:"))
    throw validationError(`${path} is in another app, whose files can only be read`);
  return path.replace(/^\/(?!\/)/, "");
}
