import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { readContent } from "#host/apps/changes/contents.ts";
import { type EntryState, isFile } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";

/** Also by a hook, such as `useLocalStorage<Order[]>("orders", [])`. What is only looked for is no list. */
const readOfStorage =
  /(?:(?<!![\w.]*)Storage\.getItem|\bindexedDB\.open|\b(?:openDB|use\w*Storage\w*)(?:<.*?>)?)\(\s*(?:(["'`])([^"'`$]+)\1|(\w+))/g;

const valueOf = (constant: string, text: string) =>
  new RegExp(`\\b${escapeRegExp(constant)} = (["'\`])([^"'\`$]+)\\1`).exec(text)?.[2];

/** The names under which a page reads what its user has entered. */
const listStoredNames = (text: string) =>
  Array.from(
    text.matchAll(readOfStorage),
    ([, , name, constant]) => name ?? valueOf(constant!, text),
  ).filter((name) => name !== undefined);

/** Models may leave the old name where the list is saved. */
const writeToStorage = /Storage\.(?:set|remove)Item\(\s*(["'`]).*?\1/g;

const quotes = (texts: readonly string[], name: string) =>
  texts.some((text) => {
    const rest = text.replace(writeToStorage, "");
    return ['"', "'", "`"].some((quote) => rest.includes(quote + name + quote));
  });

const deletion = String.raw`((?:window\.)?localStorage\.(?:removeItem|clear)\((.*?)\))`;
const atStart = new RegExp(`^${deletion}`, "gm");
const inEffect = new RegExp(String.raw`\buseEffect\(\s*\(\)\s*=>\s*\{?\s*${deletion}`, "g");

/** Models make a store of a database anew to change its form. */
const dropOfStore = /\bdeleteObjectStore\(.*?\)/;

/** What a page deletes each time it starts. One that thanks for an order empties the list of another page. */
const listDeletions = (text: string) =>
  [
    ...text.matchAll(atStart),
    ...Array.from(text.matchAll(inEffect)).filter(([, , name]) => text.includes(`getItem(${name}`)),
  ].map(([, statement]) => statement!);

/**
 * Models take a new name for stored entries when their form changes, or when they move to a file of their
 * own, and the user finds the page empty. What he wants deleted now, they let the page delete at each start.
 * Receives all texts that an answer changes, as one change alone may still have, or already, what the next
 * one replaces.
 */
export function describeLostEntries(
  before: readonly string[],
  after: readonly string[],
): string | undefined {
  const known = before.flatMap(listDeletions);
  const deleting = after.flatMap(listDeletions).find((statement) => !known.includes(statement));
  if (deleting)
    return `"${deleting}" runs each time the page loads, so it would also delete what the user enters from now on. Let the function that loads the entries do it, and only once: it notes in the browser's storage that it has, and looks for that before.`;
  const [dropped] = after.flatMap((text) => text.match(dropOfStore) ?? []);
  if (dropped && before.some(Boolean) && !before.some((text) => text.includes(dropped)))
    return `"${dropped}" deletes what the user has entered. Keep the store, unless they want all of it gone.`;
  const lost = before.flatMap(listStoredNames).find((name) => !quotes(after, name));
  const other = lost && after.flatMap(listStoredNames).find((name) => !quotes(before, name));
  return other
    ? `The app now reads "${other}" from the browser's storage, and no longer "${lost}", where the user's entries may be. Go on with "${lost}", and read the former form, too.`
    : undefined;
}

const code = /\.(?:[cm]?[jt]sx?|html?|vue|svelte|astro)$/i;

/** As `describeLostEntries`, for what the tools of a turn have changed. */
export async function findLostEntries(requestId: string): Promise<string | undefined> {
  const former = new Map<string, EntryState | null>();
  const present = new Map<string, EntryState | null>();
  for (const { path, before, after, isMoved } of (await readRecord(requestId)) ?? []) {
    if (isMoved || !code.test(path)) continue;
    if (!former.has(path)) former.set(path, before);
    present.set(path, after);
  }
  const read = (states: typeof former) =>
    mapConcurrently([...states.values()], 8, async (state) =>
      isFile(state) ? String((await readContent(state!.id)) ?? "") : "",
    );
  return describeLostEntries(await read(former), await read(present));
}
