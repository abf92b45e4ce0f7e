import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { type ChangedText, findOtherLines } from "./changed-texts.ts";

/**
 * Also by a hook, such as `useLocalStorage<Order[]>("orders", [])`. What is only looked for or compared is no
 * list, nor is a note that something was done, and what a session holds ends with it.
 */
const readOfStorage =
  /(?:(?<!![\w.]*|session)Storage\.getItem|\bindexedDB\.open|\b(?:openDB|use(?!Session)\w*Storage\w*)(?:<.*?>)?)\(\s*(?:(["'`])([^"'`$]+)\1|(\w+)\b)(?!\)\s*[!=]=|,\s*(?:true|false)\))/g;

const valueOf = (constant: string, text: string) =>
  new RegExp(`\\b${escapeRegExp(constant)} = (["'\`])([^"'\`$]+)\\1`).exec(text)?.[2];

/** The names under which a page reads what its user has entered. */
const listStoredNames = (text: string) =>
  Array.from(
    text.matchAll(readOfStorage),
    ([, , name, constant]) => name ?? valueOf(constant!, text),
  ).filter((name) => name !== undefined);

/** Models may leave the old name where the list is saved, and often give it to an element or a tab, too. */
const otherUse =
  /(?:Storage\.(?:set|remove)Item\(\s*|\b(?:id|name|value|for|htmlFor)=)(["'`]).*?\1/g;

const quotes = (texts: readonly string[], name: string) =>
  texts.some((text) => {
    const rest = text.replace(otherUse, "");
    return ['"', "'", "`"].some((quote) => rest.includes(quote + name + quote));
  });

const deletion = String.raw`((?:window\.)?localStorage\.(?:removeItem|clear)\((.*?)\))`;
const atStart = new RegExp(`^${deletion}`, "gm");
const inEffect = new RegExp(String.raw`\buseEffect\(\s*\(\)\s*=>\s*\{?\s*${deletion}`, "g");

/** What a page deletes each time it starts. A list that it reads and never saves has moved, or was sent. */
function listDeletions(text: string): string[] {
  const isIn = (call: string, name: string) =>
    new RegExp(String.raw`\b${call}(?:<.*?>)?\(\s*${escapeRegExp(name)}`).test(text);
  const saves = (name: string) => isIn(String.raw`(?:setItem|use\w*Storage\w*)`, name);
  return [
    ...Array.from(text.matchAll(atStart)).filter(
      ([, , name]) => saves(name!) || !isIn("getItem", name!),
    ),
    ...Array.from(text.matchAll(inEffect)).filter(([, , name]) => saves(name!)),
  ].map(([, statement]) => statement!);
}

/** Where a page holds a list, also one of a server. */
const holdsList = /\b(?:useState|useReducer|use\w*Query|ref|reactive|let)\b/;

/** Models make a store of a database anew to change its form. */
const dropOfStore = /\bdeleteObjectStore\(.*?\)/;

/**
 * Models take a new name for stored entries when their form changes, or when they move to a file of their
 * own or to a server, or forget to store them in a page that they write anew, and the user finds it empty.
 * What he wants deleted now, they let the page delete at each start.
 */
export async function describeLostEntries(
  folder: string,
  texts: readonly ChangedText[],
): Promise<string | undefined> {
  const before = texts.map((text) => text.before);
  const after = texts.map((text) => text.after);
  const known = before.flatMap(listDeletions);
  const deleting = after.flatMap(listDeletions).find((statement) => !known.includes(statement));
  if (deleting)
    return `"${deleting}" runs each time the page loads, so it would also delete what the user enters from now on. Let the function that loads the entries do it, and only once: it notes in the browser's storage that it has, and looks for that before. If the user has not asked for a deletion, take it out, and tell them that "Undo" below your answer brings their entries back.`;
  const [dropped] = after.flatMap((text) => text.match(dropOfStore) ?? []);
  const hadStores = before.some((text) => text.includes("createObjectStore("));
  if (dropped && hadStores && !before.some((text) => text.includes(dropped)))
    return `"${dropped}" deletes what the user has entered. Keep the store, unless they want all of it gone.`;
  const isElsewhere = async (name: string) =>
    quotes(await findOtherLines(folder, name, texts), name);
  const omitElsewhere = async (names: readonly string[]) => {
    const areElsewhere = await mapConcurrently(names, 4, isElsewhere);
    return names.filter((_, index) => !areElsewhere[index]);
  };
  const isLost = (name: string) => !quotes(after, name);
  const lost = [...new Set(before.flatMap(listStoredNames))].filter(isLost);
  if (lost.length === 0) return undefined;
  const names = [...new Set(after.flatMap(listStoredNames))].filter(
    (name) => !quotes(before, name),
  );
  // A page may also show another list from now on, which the app has already.
  const added = await omitElsewhere(names);
  if (added.length > 0) {
    // Several lists may have become one.
    const gone = await omitElsewhere(lost);
    const [now, former] = [added, gone.length > 0 ? gone : lost].map((all) =>
      all.map((name) => `"${name}"`).join(", "),
    );
    return `The app now reads ${now} from the browser's storage, and no longer ${former}. If that has only got a new name, the user would find none of their entries: go on with ${former}, and read the former form, too. If they miss entries that ${now} has held before, read both.`;
  }
  const forgotten = texts
    .filter((text) => holdsList.test(text.after))
    .flatMap((text) => listStoredNames(text.before))
    .find(isLost);
  return forgotten !== undefined && !(await isElsewhere(forgotten))
    ? `The app no longer reads "${forgotten}" from the browser's storage, so the user finds none of their entries. Go on with "${forgotten}", or take them over from there if they are now stored elsewhere, unless the list has to go.`
    : undefined;
}
