// What the own server of an app stores in the project's folder, such as its customers.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { runGit } from "#host/git/run.ts";

/** Whoever uses the running app changes these files, at any time. */
export const isStoredByServer = (path: string): boolean =>
  /(?:^|\/)\.(?:data|wrangler)\/|\.(?:db|sqlite3?)(?:-\w+)?$/.test(path);

/** The folder as a part of a path: much code reads a property with this name. */
const folderInCode = "[\"'`/]\\.data([^[:alnum:]_]|$)";

/** Whether the code, by default the present one, uses what is stored there. */
export async function isStoreUsed(path: string, commit?: string): Promise<boolean> {
  if (!existsSync(join(path, ".data"))) return false;
  const search = ["grep", "--quiet", "-I", "-E", "-e", folderInCode, commit ?? "--untracked"];
  const { exitCode } = await runGit([...search, "--", ".", ":!*ignore", ":!*.md"], path);
  return exitCode === 0;
}

/** To the user his entries seem lost where only the code of before, or only that of meanwhile, has shown them. */
export async function describeStoreChange(path: string, wasUsed: boolean): Promise<string | null> {
  if ((await isStoreUsed(path)) === wasUsed) return null;
  return wasUsed
    ? 'What the app has stored in its folder ".data", such as your entries, stays there, but this code does not show it.'
    : 'The app shows again what it has stored in its folder ".data". If you have entered something meanwhile, it is stored elsewhere, and may not show.';
}
