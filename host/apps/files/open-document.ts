import { basename, dirname, extname } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import type { Shell } from "#host/desktop/types.ts";
import { findAuthors } from "../changes/file-authors.ts";

/** Often a browser opens them. It loads what they name, and runs their scripts. */
const openedByBrowsers: ReadonlySet<string> = new Set([".svg", ".xml"]);

/** Scripts, escapes and entities can spell any address. */
const mayLoad = /https?:|\/\/|\\|<script|\son\w+\s*=|<!(?!--)|&#/i;
const namespaces = /\sxmlns(?::\w+)?\s*=\s*(?:"[^"]*"|'[^']*')/g;

/**
 * Opens a file of an app with its default application, and returns what that has to say. Our windows show a
 * drawing without what it loads from the web: the address may hold what a model has read.
 */
export async function openDocument(
  shell: Pick<Shell, "openPath">,
  file: string,
  appId?: number,
): Promise<string> {
  const isWritten =
    openedByBrowsers.has(extname(file).toLowerCase()) &&
    (await findAuthors(appId, file)).length > 0;
  const text = isWritten && (await readProjectText(dirname(file), basename(file)));
  if (text && mayLoad.test(text.replace(namespaces, "")))
    throw validationError(
      "A browser would open this file, and could send on what a model has written into it. Look at its code first, then open it from its folder.",
    );
  return shell.openPath(file);
}
