import { join } from "node:path";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { type ChangedText, findOtherLines } from "./changed-texts.ts";

const routes = "src/App.tsx";
const page = /^src\/pages\/(?:.+?\/)??(?!index\.)([\w-]+)(?:\/index)?\.[jt]sx$/;
/** Elsewhere, the names of the files are the routes, or another file has these. */
const namesPages = /["'][^"'*]*\bpages\/\w/;

/** A link to the page also has its name, and so may the icon beside that. */
const importsPage = (text: string, name: string) =>
  new RegExp(`\\b(?:import|from)\\b.*[/"'\`]${name}\\b`).test(text);

/** Weak models write a page, tell the user that it is there, and forget the route. */
export async function describeHiddenPage(
  folder: string,
  texts: readonly ChangedText[],
): Promise<string | undefined> {
  const pages = texts.flatMap(({ path, before, after }) => {
    const name = before === "" && after !== "" && page.exec(path)?.[1];
    if (!name) return [];
    const isImported = texts.some((text) => text.path !== path && importsPage(text.after, name));
    return isImported ? [] : { path, name };
  });
  if (pages.length === 0) return undefined;
  const app =
    texts.find(({ path }) => path === routes)?.after ?? (await findTextForPrompt(folder, routes));
  if (!app || !namesPages.test(app)) return undefined;
  for (const { path, name } of pages) {
    // It may be a part of another page, whose import of it has failed until now.
    const lines = await findOtherLines(folder, name, texts);
    if (!lines.some((line) => importsPage(line, name)))
      return `${path}: Nothing shows this new page. Add its route to ${routes}, and a link to it.`;
  }
  return undefined;
}

const entry = "src/main";
/** Models also name a file in its first line. */
const loadsEntry = /["'`./]src\/main/;

/**
 * The first page of an app may stand in index.html itself, in place of what loads the others. Weak models then write
 * these as in any other app.
 */
export async function describeUnloadedApp(
  folder: string,
  texts: readonly ChangedText[],
): Promise<string | undefined> {
  const isOfApp = ({ path, after }: ChangedText) => /^src\/.*\.[jt]sx$/.test(path) && after !== "";
  if (!texts.some(isOfApp) || !findEntrySync(join(folder, `${entry}.tsx`))) return undefined;
  const start =
    texts.find(({ path }) => path === "index.html")?.after ??
    (await findTextForPrompt(folder, "index.html"));
  if (!start || /\bsrc\//.test(start)) return undefined;
  // Another page may load it, or a plugin of Vite.
  const others = await findOtherLines(folder, entry, texts);
  return [...texts.map(({ after }) => after), ...others].some((text) => loadsEntry.test(text))
    ? undefined
    : `Nothing loads ${entry}.tsx, so nobody sees what is in \`src\`. Move the page that stands in index.html to src/pages/Index.tsx. The body of index.html then only holds \`<div id="root"></div>\` and \`<script type="module" src="/${entry}.tsx"></script>\`.`;
}
