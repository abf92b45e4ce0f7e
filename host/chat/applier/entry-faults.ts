import { join } from "node:path";
import { findEntrySync } from "#host/base/safe-paths.ts";
import type { ChangedText } from "./changed-texts.ts";

/** Our own apps have it. */
const hook = "src/hooks/use-local-storage.ts";

const state = /\bconst \[(\w+), (set\w+)\] = (?:React\.)?useState\b/g;
const storesOrSends = /Storage\b|\bindexedDB\b|\bawait\b|\.then\(|\buse\w*(?:Query|Mutation)\b/;
const hasField = /<(?:input|textarea|form)\b/i;

/** Lists that grow by one entry at a time. */
function listGrown(text: string): string[] {
  if (storesOrSends.test(text)) return [];
  const isGrown = (name: string, set: string) =>
    new RegExp(
      String.raw`\[\s*\.{3}${name}\s*,|,\s*\.{3}${name}\s*\]|\b${set}\([^()]*(?:\([^()]*\)\s*)?=>\s*\[[^\]]*\.{3}`,
    ).test(text);
  return Array.from(text.matchAll(state))
    .filter(([, name, set]) => isGrown(name!, set!))
    .map(([, name]) => name!);
}

const initialValue =
  /\buse\w*Storage\w*(?:<[^()]*?>)?\(\s*(["'`])([^"'`$]+)\1,\s*(\[[^]*?\]|[\w.]+)\s*,?\s*\)/g;

const readInitialValues = (texts: readonly string[]) =>
  new Map(
    texts.flatMap((text) =>
      Array.from(text.matchAll(initialValue), ([, , name, value]) => [name!, value!] as const),
    ),
  );

/** What a list begins with is seen only by one who has entered nothing. */
export function describeUnseen(_: string, texts: readonly ChangedText[]): string | undefined {
  const known = readInitialValues(texts.map(({ before }) => before));
  const values = readInitialValues(texts.map(({ after }) => after));
  const unseen = [...values].find(
    ([name, value]) => !/^\[\s*\]$/.test(value) && (known.get(name) ?? value) !== value,
  );
  return (
    unseen &&
    `If the user has already entered something in "${unseen[0]}", they see nothing of what it begins with now. Let new code bring that into what is stored, only once: it notes in the browser's storage that it has, and looks for that before.`
  );
}

/** Weak models keep a list in the page alone: all that the user enters is gone with the next reload. */
export function describeUnstored(
  folder: string,
  texts: readonly ChangedText[],
): string | undefined {
  if (!texts.some(({ after }) => hasField.test(after))) return undefined;
  const name = texts
    // What a page no longer stores is asked for by its name there.
    .filter(({ before }) => !before.includes("Storage"))
    .flatMap(({ before, after }) => {
      const known = listGrown(before);
      return listGrown(after).filter((list) => !known.includes(list));
    })
    .at(0);
  return name !== undefined && findEntrySync(join(folder, hook))
    ? `What the user enters in "${name}" is stored nowhere, so it is gone with the next reload. Keep it with \`useLocalStorage\` of ${hook}.`
    : undefined;
}

const countedId = /\bid: *[\w.]+\.length\b/;
const deletesById = /\.filter\([^;]*?\.id *!==?/;

/** After a deletion, the next entry gets a number that another one has. */
export function describeSharedIds(_: string, texts: readonly ChangedText[]): string | undefined {
  const isShared = (text: string) => countedId.test(text) && deletesById.test(text);
  const text = texts.find(({ before, after }) => isShared(after) && !isShared(before));
  return (
    text &&
    `${text.path}: "${countedId.exec(text.after)![0]}" gives a new entry the id of another one after a deletion, so that the user then deletes both. Take \`Date.now()\`.`
  );
}

const readNumber = /\b(?:parseFloat|parseInt|Number)\((\w+)[,)]/g;

/** What the page reads as a number, from a field that takes any text. */
const listLooseNumbers = (text: string) => {
  const fields = Array.from(text.matchAll(/<input\b((?:(?!\/>)[^])*)\/>/gi), ([, field]) => field!);
  const isLoose = (name: string) =>
    fields.some((field) => field.includes(`value={${name}}`) && !/\btype=/.test(field));
  return Array.from(text.matchAll(readNumber), ([, name]) => name!).filter(isLoose);
};

/** Users write "1,250" or "12,5" into such a field, and nobody notices in a long list what came of it. */
export function describeLooseNumbers(_: string, texts: readonly ChangedText[]): string | undefined {
  const known = texts.flatMap(({ before }) => listLooseNumbers(before));
  const name = texts
    .flatMap(({ after }) => listLooseNumbers(after))
    .find((field) => !known.includes(field));
  return (
    name &&
    `The field of "${name}" takes any text, so that an amount of 1,250 becomes 1 or none. Give each field of a number type="number", and step="any" where it may have decimals.`
  );
}
