import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import type { ChangedText } from "./changed-texts.ts";

const routes = "src/App.tsx";
const page = /^src\/pages\/(?:.+?\/)??(?!index\.)([\w-]+)(?:\/index)?\.[jt]sx$/;
/** Elsewhere, the names of the files are the routes, or another file has these. */
const namesPages = /["'][^"'*]*\bpages\/\w/;

/** A link to the page also has its name. */
const usesPage = (text: string, name: string) =>
  new RegExp(`<${name}\\b|\\b(?:import|from)\\b.*[/"'\`]${name}\\b`).test(text);

/** Weak models write a page, tell the user that it is there, and forget the route. */
export async function describeHiddenPage(
  folder: string,
  texts: readonly ChangedText[],
): Promise<string | undefined> {
  const pages = texts.flatMap(({ path, before, after }) => {
    const name = before === "" && after !== "" && page.exec(path)?.[1];
    if (!name) return [];
    const isUsed = texts.some((text) => text.path !== path && usesPage(text.after, name));
    return isUsed ? [] : { path, name };
  });
  if (pages.length === 0) return undefined;
  const app =
    texts.find(({ path }) => path === routes)?.after ?? (await findTextForPrompt(folder, routes));
  const hidden = app && namesPages.test(app) && pages.find(({ name }) => !usesPage(app, name));
  return hidden
    ? `${hidden.path}: Nothing shows this new page. Add its route to ${routes}, and a link to it.`
    : undefined;
}
