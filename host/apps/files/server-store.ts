// What the own server of an app stores in the project's folder, such as its customers.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { runGit } from "#host/git/run.ts";
import { replaceFiles } from "../changes/kept-files.ts";

const log = createLogger("server_store");

/** Whoever uses the running app changes these files, at any time. */
export const isStoredByServer = (path: string): boolean =>
  /(?:^|\/)\.(?:data|wrangler)\/|\.(?:db|sqlite3?)(?:-\w+)?$/.test(path);

/** The folder as a part of a path: much code reads a property with this name, or gives an element such a class. */
const folderInCode = "[\"'`/:=[:space:]]\\.data[\"'`/\\\\]";

/** Returns the files that use what is stored there, one after the other: the present ones, or those of a version. */
export async function readStoreCode(path: string, commit?: string): Promise<string> {
  if (!existsSync(join(path, ".data"))) return "";
  // Both patterns match somewhere in each file, and the empty one in all of its lines.
  const search = ["grep", "-h", "-I", "-E", "--all-match", "-e", folderInCode, "-e", ""];
  const places = ["--", ".", ":!*ignore", ":!*.md"];
  const { stdout } = await runGit([...search, commit ?? "--untracked", ...places], path);
  return stdout.replaceAll("\r", "");
}

/**
 * No version holds what is stored there, so it stays when other code comes. Entries that only the code of before, or
 * only that of meanwhile, has shown seem lost to the user.
 */
export async function describeStoreChange(path: string, former: string): Promise<string | null> {
  const code = await readStoreCode(path);
  if (Boolean(code) === Boolean(former)) return describeOtherCode(path, former, code);
  return code
    ? 'The app shows again what it has stored in its folder ".data". If you have entered something meanwhile, it is stored elsewhere, and may not show.'
    : 'What the app has stored in its folder ".data", such as your entries, stays there, but this code does not show it.';
}

/** Code that does not know the form of the entries may replace all of them with the next one, so a copy is kept. */
export async function describeOtherCode(
  path: string,
  former: string,
  present?: string,
): Promise<string | null> {
  const code = present ?? (await readStoreCode(path));
  if (!former || !code || code === former) return null;
  const copy = await keepStore(path);
  return `Other code now uses the folder ".data", in which the app stores your entries. If some are missing or wrong, enter nothing, and go back to the code of before.${copy ? ` A copy is in ${copy}` : ""}`;
}

async function keepStore(path: string): Promise<string | null> {
  try {
    const { result } = await replaceFiles(path, async ({ keepFiles, place }) => {
      await keepFiles([".data"]);
      return place();
    });
    return result;
  } catch (error) {
    log.error("Failed to copy what an app has stored:", error);
    return null;
  }
}
