import { existsSync, readdirSync } from "node:fs";
import { basename, isAbsolute, join, relative } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";
import { withSplitAm } from "#bridge/shared/letter-forms.ts";
import { quoteOfText } from "#bridge/shared/quotes.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { isInsideAppsFolder } from "#host/core/folders.ts";

/**
 * Models also name a file from the root of the disk, or begin with a slash that means the app. The
 * app may have been moved since they saw its folder.
 */
export function fromAppRoot(appPath: string, path: string): string {
  if (isAbsolute(path) && isWithin(appPath, path))
    return asOnDisk(appPath, relative(appPath, path));
  if (isAbsolute(path) && isInsideAppsFolder(path))
    throw validationError(
      `${path} is not in this app's folder. Name files from that folder, such as src/App.tsx`,
    );
  // The form in which a prompt mentions an app.
  if (path.startsWith("@app:"))
    throw validationError(`${path} is in another app, whose files can only be read`);
  return asOnDisk(appPath, withoutPrefix(appPath, path.replace(/^\/(?!\/)/, "")));
}

const quote = `(?:["']|${quoteOfText.source})`;
const inQuotes = new RegExp(`^${quote}(.+)${quote}$`);

/**
 * Weak models also name a file in quotes, as the code imports it, as "@/lib/utils.ts", or from the folder above the
 * app, as "my-app/src/App.tsx". It would be a new file that nothing uses.
 */
function withoutPrefix(appPath: string, path: string): string {
  const name = path.trim().replace(inQuotes, "$1");
  const [first = "", second = "", ...rest] = name.split("/");
  const isImport = first === "@" && second !== "";
  // The folder itself may be meant to come there, as when an app becomes a part of a larger one.
  const isFromAbove =
    first === basename(appPath) && /^(?:src|public)$/.test(second) && rest.length > 0;
  // An answer may name thousands of files.
  if (name === path && !isImport && !isFromAbove) return path;

  const has = (place: string) => existsSync(join(appPath, place));
  const [top = ""] = path.split("/");
  if (has(path)) return path;
  if (has(top)) return path.trimEnd();
  const inApp = [second, ...rest].join("/");
  if (isFromAbove && has(second)) return inApp;
  if (!isImport) return name;
  const isInSource = has("src") && (has(join("src", second)) || !has(second));
  return isInSource ? `src/${inApp}` : inApp;
}

/** The same for a path that need not be in the app, and is used only to be compared. */
export function nameFromAppRoot(appPath: string, path: string): string {
  try {
    return fromAppRoot(appPath, path);
  } catch {
    return path;
  }
}

const inOneForm = (name: string) => withSplitAm(name.normalize());

/**
 * Files from a Mac may have "ü" in their names as two characters, of which a model makes one. Of the
 * Bengali "ড়", which is one character on most keyboards, many make two.
 */
function asOnDisk(folder: string, path: string): string {
  // Letters of ASCII have one form.
  if (/^[ -~]*$/.test(path) || existsSync(join(folder, path))) return path;
  const [name = "", ...rest] = path.split("/");
  const isSame = (each: string) => inOneForm(each) === inOneForm(name);
  const names = existsSync(join(folder, name)) ? [name] : listNames(folder);
  const found = names.find(isSame) ?? name;
  return rest.length === 0 ? found : `${found}/${asOnDisk(join(folder, found), rest.join("/"))}`;
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
