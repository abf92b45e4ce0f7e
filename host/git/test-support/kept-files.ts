/*
 * Gives tests a `KeepFiles` that copies or moves files into a sibling of the repository, and a
 * `read` that returns what has arrived there.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import type { KeepFiles } from "../put-back.ts";

/** Keeps files beside the folder of a test's repository. */
export function keptFiles(app: { path: string }) {
  // Worked out at each call, so it follows `app.path` should that change.
  const folder = () => `${app.path}-kept`;
  const keep: KeepFiles = async (files, options) => {
    for (const file of files) {
      const [from, to] = [join(app.path, file), join(folder(), file)];
      if (!existsSync(from)) continue;
      mkdirSync(dirname(to), { recursive: true });
      cpSync(from, to, { recursive: true });
      // Removed only after the copy, so a copy that throws leaves the source in place.
      if (options?.move) rmSync(from, { recursive: true });
    }
  };
  // Before anything is kept the folder does not exist, and `read` gives an empty object.
  const list = () =>
    existsSync(folder()) ? readdirSync(folder(), { recursive: true, withFileTypes: true }) : [];
  return {
    keep,
    /** The texts by their former paths. */
    read: () =>
      Object.fromEntries(
        list()
          .filter((entry) => entry.isFile())
          .map((entry) => join(entry.parentPath, entry.name))
          .map((file) => [relative(folder(), file), readFileSync(file, "utf8")]),
      ),
  };
}
