import { readdir } from "node:fs/promises";
import { join, posix } from "node:path";
import { plainPath } from "#host/chat/known-files/replaced-texts.ts";

/** The file that a model may mean by a path that there is not: an "App.tsx" beside "src" is no page. */
export async function findNamesake(folder: string, path: string): Promise<string | undefined> {
  const name = plainPath(posix.basename(path));
  const parent = posix.dirname(path);
  for (const place of [parent, posix.join("src", parent)]) {
    const names = await readdir(join(folder, place)).catch(() => []);
    const namesake = names.find((each) => plainPath(each) === name);
    if (namesake) return posix.join(place, namesake);
  }
  return undefined;
}
