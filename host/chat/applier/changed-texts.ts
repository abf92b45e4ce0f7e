import { readContent } from "#host/apps/changes/contents.ts";
import { type EntryState, isFile } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { searchLines } from "#host/apps/text-search.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { selectIgnored } from "#host/git/keep-ignored.ts";

/** A file as an answer finds and leaves it. Where there is none, the text is empty. */
export interface ChangedText {
  path: string;
  before: string;
  after: string;
}

export const isCode = (path: string) => /\.(?:[cm]?[jt]sx?|html?|vue|svelte|astro)$/i.test(path);

/** The code that the tools of a turn have changed, without what came from others or was built from it. */
export async function readChangedTexts(folder: string, requestId: string): Promise<ChangedText[]> {
  const states = new Map<string, Record<"before" | "after", EntryState | null>>();
  for (const { path, before, after, isMoved } of (await readRecord(requestId)) ?? []) {
    if (isMoved || !isCode(path)) continue;
    const first = states.get(path);
    states.set(path, { before: first ? first.before : before, after });
  }
  const built = await selectIgnored(folder, [...states.keys()]);
  const own = [...states].filter(([path]) => !built.has(path));
  const read = async (state: EntryState | null) =>
    isFile(state) ? String((await readContent(state!.id)) ?? "") : "";
  return mapConcurrently(own, 8, async ([path, { before, after }]) => ({
    path,
    before: await read(before),
    after: await read(after),
  }));
}

/** Where the code that an answer leaves as it is has a name. */
export async function findOtherLines(
  folder: string,
  name: string,
  changed: readonly ChangedText[],
): Promise<string[]> {
  const found = await searchLines({ appPath: folder, query: name });
  return found
    .filter(({ path }) => isCode(path) && !changed.some((text) => text.path === path))
    .flatMap(({ lines }) => lines.map(({ text }) => text));
}
