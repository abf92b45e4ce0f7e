// What the own server of an app stores in the project's folder, such as its customers.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { runGit } from "#host/git/run.ts";
import { findRoom } from "../changes/entries.ts";
import { type KeptFiles, replaceFiles } from "../changes/kept-files.ts";
import { measureTree } from "./copy-tree.ts";

const log = createLogger("server_store");

/** Whoever uses the running app changes these files, at any time. */
export const isStoredByServer = (path: string): boolean =>
  /(?:^|\/)\.(?:data|wrangler)\/|\.(?:db|sqlite3?)(?:-\w+)?$/.test(path);

/** The folder as a part of a path: much code reads a property with this name, or gives an element such a class. */
const folderInCode = "[\"'`/:=[:space:]]\\.data[\"'`/\\\\]";

/** A line by which a file, in JavaScript or Python, imports one of those with these names. */
const importOf = (names: string[]) =>
  `["'][.@~#][^"']*/(${names.join("|")})(\\.[a-z]+)?["']|(from|import) +([a-z_.]*\\.)?(${names.join("|")})( |$)`;

/**
 * Returns the files that use what is stored there, one after the other: the present ones, or those of a version. Where
 * one only reads and writes it, the form of the entries stands in those that import that.
 */
async function readStoreCode(path: string, commit?: string): Promise<string> {
  if (!existsSync(join(path, ".data"))) return "";
  const search = async (what: string[], places: string[]) =>
    (await runGit(["grep", "-I", "-E", ...what, commit ?? "--untracked", "--", ...places], path))
      .stdout;
  const findFiles = async (pattern: string) => {
    const found = await search(["-l", "-z", "-e", pattern], [".", ":!*ignore", ":!*.md"]);
    return found.split("\0").flatMap((file) => file.slice(commit ? commit.length + 1 : 0) || []);
  };
  const files = await findFiles(folderInCode);
  if (files.length === 0) return "";
  // A file of settings, such as `.env`, has no name to be imported by.
  const names = files.flatMap((file) => /([^/]+?)(?:\/index)?\.\w+$/.exec(file)?.[1] ?? []);
  const importers =
    names.length > 0
      ? await findFiles(importOf(names.map((name) => name.replaceAll(/\W/g, "."))))
      : [];
  const all = [...new Set([...files, ...importers])].map((file) => `:(literal)${file}`);
  return (await search(["-h", "-e", ""], all)).replaceAll("\r", "");
}

/** By the project's folder, the copies of which the user was last told, and the code that had stored what they hold. */
const toldCopies = new Map<string, { copy: KeptFiles; code: string }[]>();
const mostToldCopies = 5;

/**
 * To be called before other code comes. That may replace entries whose form it does not know as soon as it runs, and no
 * version holds them, so they are copied. The function that it returns tells the user afterwards what the code means
 * for them: those that only the code of before, or only that of meanwhile, has shown seem lost to him. While he looks
 * at older versions, he compares with the code of `shown`, and what that had stored is in the copy of then.
 */
export async function keepStore(path: string, shown?: string) {
  const former = await readStoreCode(path, shown);
  const told = toldCopies.get(path) ?? [];
  const ofLook = shown === undefined ? undefined : told.at(-1)?.copy;
  const copy = ofLook ?? (former ? await copyStore(path) : undefined);
  return async ({ isLook = false } = {}): Promise<string | null> => {
    const code = await readStoreCode(path);
    if (former && code && code !== former) {
      const place = copy?.place();
      if (copy && place && !ofLook)
        toldCopies.set(path, [...told, { copy, code: former }].slice(-mostToldCopies));
      // Where that code is back, the code of meanwhile may have replaced them.
      const earlier = told.findLast((one) => one.code === code && one.copy !== copy)?.copy.place();
      const copies = [
        place && ` A copy is in ${place}`,
        earlier && ` What this code had stored is in ${earlier}`,
      ];
      return `Other code now uses the folder ".data", in which the app stores your entries. If some are missing or wrong, enter nothing, and go back to the code of before.${copies.filter(Boolean).join(".")}`;
    }
    if (!ofLook) await copy?.drop();
    if (isLook && !shown) toldCopies.delete(path);
    if (isLook || Boolean(code) === Boolean(former)) return null;
    return code
      ? 'The app shows again what it has stored in its folder ".data". If you have entered something meanwhile, it is stored elsewhere, and may not show.'
      : 'What the app has stored in its folder ".data", such as your entries, stays there, but this code does not show it.';
  };
}

async function copyStore(path: string): Promise<KeptFiles> {
  const { result } = await replaceFiles(path, async (kept) => {
    try {
      // Each undo makes one, for a moment at least.
      if ((await measureTree(join(path, ".data"))) <= (await findRoom()))
        await kept.keepFiles([".data"]);
    } catch (error) {
      log.error("Failed to copy what an app has stored:", error);
      // A part of it would only fill the disk.
      await kept.drop();
    }
    return kept;
  });
  return result;
}
