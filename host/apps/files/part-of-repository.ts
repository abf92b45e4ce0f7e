// A part of a repository that becomes a project of its own. What git ignored in it may be secret, or be made
// again at any time, and stays ignored.
import { existsSync } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import { dirname, join } from "node:path";
import { globToRegExp } from "#host/base/glob.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText, writeProjectFile } from "#host/base/project-folder.ts";
import { isSecretPath } from "#host/base/secret-files.ts";
import { sharedGitFolderOf } from "#host/git/git-folder.ts";
import { excludePackagesAndData, LocalExcludes } from "#host/git/local-excludes.ts";
import { runGit, runGitChecked } from "#host/git/run.ts";
import { gitInit } from "#host/git/working-tree.ts";
import { ignoreCase, type IgnoreRules, ignoreTestFor, loadRules, pathStart } from "./gitignore.ts";
import { IgnoreFile } from "./ignore-file.ts";

const logger = createLogger("app_folders");

const title = "From the repository that this was a part of";

export interface PartOfRepository {
  repository: string;
  folder: string;
  /** The lines by which a `.gitignore` in the folder ignores what the repository's files ignore there. */
  rules: string[];
}

/** The repository that a folder is a part of. Null for one that is a repository itself, or in none. */
export function findRepositoryAround(folder: string): string | null {
  let place = folder;
  while (!existsSync(join(place, ".git"))) {
    if (dirname(place) === place) return null;
    place = dirname(place);
  }
  return place === folder ? null : place;
}

/** Null also where the repository ignores the whole folder: it is no part of it then. */
export async function findPartOfRepository(folder: string): Promise<PartOfRepository | null> {
  const repository = findRepositoryAround(folder);
  if (repository === null || (await loadRules(repository, folder)) === null) return null;
  const rules = await translate(sharedGitFolderOf(repository), "info/exclude", repository, folder);
  const places = [dirname(folder)];
  while (places[0] !== repository) places.unshift(dirname(places[0]!));
  for (const place of places) rules.push(...(await translate(place, ".gitignore", place, folder)));
  const part = { repository, folder, rules };
  const entries = await readdir(folder, { withFileTypes: true });
  const isIgnored = ignoreTestFor(toIgnoreRules(part), folder);
  const isAllIgnored = entries.every((entry) => isIgnored(entry.name, entry.isDirectory()));
  return isAllIgnored ? null : part;
}

export const toIgnoreRules = ({ folder, rules }: PartOfRepository): IgnoreRules => [
  { folder, matcher: new IgnoreFile(rules.join("\n"), { ignoreCase }) },
];

/**
 * Begins the repository of the folder, or of a copy of it, with the rules and with what git tracks there
 * although it ignores it. The folder itself stays a part of the other repository, which gets none but rules
 * that keep our data out of its commits.
 */
export async function startRepositoryOfPart(path: string, part: PartOfRepository): Promise<void> {
  await gitInit({ path });
  const { repository, folder, rules } = part;
  if ((await realpath(path)) === folder) {
    await new LocalExcludes(path, title).write(rules);
    // Our data in the folder, such as old chats, would else be in the user's next commit there.
    await excludePackagesAndData(repository).catch((error: unknown) =>
      logger.warn("Could not write ignore rules:", error),
    );
  } else if (rules.length > 0) {
    const own = (await readProjectText(path, ".gitignore")) ?? "";
    const text = [`# ${title}`, ...rules, own].join("\n");
    await writeProjectFile(path, ".gitignore", text);
  }

  const start = pathStart(repository, folder);
  const args = ["ls-files", "-z", "--cached", "--ignored", "--exclude-standard"];
  const { stdout } = await runGit([...args, "--", `:(literal)${start}`], repository);
  const files = stdout
    .split("\0")
    .filter((file) => file !== "" && !isSecretPath(file))
    .map((file) => file.slice(start.length));
  if (files.length === 0) return;
  const stage = ["update-index", "--add", "--remove", "-z", "--stdin"];
  await runGitChecked(stage, path, "Failed to stage files", { stdin: files.join("\0") });
}

async function translate(home: string, file: string, base: string, folder: string) {
  const text = await readProjectText(home, file).catch(() => null);
  const names = pathStart(base, folder).split("/").slice(0, -1);
  return (text ?? "")
    .replace(/^\ufeff/, "")
    .split(/\r?\n/)
    .flatMap((line) => translateRule(line, names));
}

/** A rule as it reads below the folders with these names: nothing if it does not speak of what is there. */
function translateRule(line: string, names: readonly string[]): string[] {
  if (line.trim() === "" || line.startsWith("#")) return [];
  const sign = line.startsWith("!") ? "!" : "";
  const path = line.slice(sign.length);
  // Without a slash before its end, it counts at any depth.
  if (!path.trimEnd().slice(0, -1).includes("/")) return [line];
  const parts = path.replace(/^\//, "").split("/");
  const hasMore = (index: number) => parts.slice(index).some((part) => part.trim() !== "");
  /** The parts with which the rest may begin: "**" stands for any number of folders, also for none. */
  let starts = new Set([0]);
  for (const name of names) {
    const next = new Set<number>();
    for (const index of starts) {
      const part = parts[index]!;
      if (part === "**") next.add(index);
      if (!hasMore(index + 1)) continue;
      if (part === "**") starts.add(index + 1);
      else if (globToRegExp(part, { ignoreCase, matchHidden: true }).test(name))
        next.add(index + 1);
    }
    starts = next;
  }
  return [...starts].map((index) => `${sign}/${parts.slice(index).join("/")}`);
}
