import { stat } from "node:fs/promises";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import {
  largeFileLimit,
  readProjectFile,
  readProjectText,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import { gitFolderOf, sharedGitFolderOf } from "./git-folder.ts";
import { secretRules } from "./ignore-rules.ts";
import { runGit, runGitChecked } from "./run.ts";

const excludeFile = "info/exclude";

/**
 * A block of the ignore rules that only this copy of a repository has. The project's own
 * `.gitignore` goes before them. With another file, a block of the rules that git reads there.
 */
export class LocalExcludes {
  readonly #folder: string;
  readonly #file: string;
  readonly #start: string;
  readonly #end: string;

  constructor(path: string, title: string, file = excludeFile) {
    this.#folder = sharedGitFolderOf(path);
    this.#file = file;
    this.#start = `# ${title}:\n`;
    this.#end = `# (${title})\n`;
  }

  async read(): Promise<string[]> {
    return (await this.#parse()).rules;
  }

  write(rules: readonly string[]): Promise<void> {
    return this.#change(() => rules);
  }

  async add(rules: readonly string[]): Promise<void> {
    if (rules.length > 0) await this.#change((known) => [...new Set([...known, ...rules])]);
  }

  #change(update: (known: string[]) => readonly string[]): Promise<void> {
    // Each writer keeps what the others have written.
    return withKeyedLock(`git-excludes:${this.#folder}`, () => this.#write(update));
  }

  async #write(update: (known: string[]) => readonly string[]): Promise<void> {
    if (!(await stat(this.#folder).catch(() => null))?.isDirectory()) return;
    const { text, others, rules: known } = await this.#parse();
    const rules = update(known);
    const lineEnd = others === "" || others.endsWith("\n") ? "" : "\n";
    const lines = rules.map((rule) => `${rule}\n`).join("");
    const changed = rules.length > 0 ? others + lineEnd + this.#start + lines + this.#end : others;
    if (changed === text) return;
    await writeProjectFile(this.#folder, this.#file, changed);
  }

  async #parse() {
    const text = (await readProjectText(this.#folder, this.#file)) ?? "";
    const start = text.indexOf(this.#start);
    const end = text.indexOf(this.#end, start);
    if (start < 0 || end < 0) return { text, others: text, rules: [] };
    const rules = text
      .slice(start + this.#start.length, end)
      .split("\n")
      .filter(Boolean);
    return { text, others: text.slice(0, start) + text.slice(end + this.#end.length), rules };
  }
}

/** Gives a repository the rules that another copy of the project has for itself: they may hide secrets. */
export async function copyLocalExcludes(from: string, to: string): Promise<void> {
  const rules = await readProjectText(sharedGitFolderOf(from), excludeFile);
  if (rules) await writeProjectFile(sharedGitFolderOf(to), excludeFile, rules);
}

/** The rule that ignores exactly this file, or this folder if it ends with a slash. */
export function toExcludeRule(filepath: string): string {
  return `/${filepath.replaceAll(/[\\*?[\]]/g, String.raw`\$&`).replace(/ $/, String.raw`\ `)}`;
}

const ownTitle = "Packages and secrets";
/** Packages, what the servers of apps store, such as their customers, and what they build while they run. */
const generated = [
  "node_modules .venv venv .data .wrangler",
  ".next .nuxt .nitro .svelte-kit .astro .angular .react-router .tanstack .vinxi .expo",
  ".parcel-cache .turbo __pycache__",
].flatMap((names) => names.split(" ").map((name) => `${name}/`));
/** Takes the place of a rule where the project has committed such a folder, so that nobody looks again. */
const committed = (folder: string) => `# ${folder}`;
/** Such as the ledgers of missions, which no older version may replace, and what containers are built from. */
const ownData = [".morvint/", ".velkrinStudio/", "/Dockerfile.velkrinStudio"];
/** What a host that is killed while it writes a file leaves beside that. */
const unfinishedWrites = ".????????-????-????-????-????????????.tmp";
/** What SQLite keeps beside a database: it is written into that before a version takes it. */
const databaseLogs = ["db", "sqlite", "sqlite3"].flatMap((ending) => [
  `*.${ending}-wal`,
  `*.${ending}-shm`,
]);
const always = [...ownData, unfinishedWrites, ...databaseLogs];

/** Whether git may track a path with one of these in it. To start git takes far longer than to read its index. */
export async function mayTrack(path: string, names: readonly string[]): Promise<boolean> {
  try {
    const index = await readProjectFile(gitFolderOf(path), "index", { maxBytes: largeFileLimit });
    if (index === null) return false;
    // Version 4 shortens paths. Any may go on in another file, or name whole folders in place of files.
    return index[7] === 4 || [...names, "link", "sdir"].some((text) => index.includes(text));
  } catch {
    return true;
  }
}

/**
 * Keeps packages and data out of every commit, also of the user's own, in a project that may have no rules
 * for them, or lose those by a change of a colleague or a model. What the project itself has committed stays
 * part of it.
 */
export async function excludePackagesAndData(path: string): Promise<void> {
  const excludes = new LocalExcludes(path, ownTitle);
  const known = await excludes.read();
  // Earlier versions had those against secrets here.
  const isOld = secretRules.some((rule) => known.includes(rule));
  const isDecided = generated.every(
    (folder) => known.includes(folder) || known.includes(committed(folder)),
  );
  if (!isOld && isDecided && always.every((rule) => known.includes(rule))) return;
  const isTracked = async (folder: string) => {
    const args = ["ls-files", "-t", "--", `:(glob)**/${folder}**`];
    return (await mayTrack(path, [folder])) && /^H /m.test((await runGit(args, path)).stdout);
  };
  const rules = generated.map(async (folder) =>
    (await isTracked(folder)) ? committed(folder) : folder,
  );
  await excludes.write([...(await Promise.all(rules)), ...always]);
}

/** From now on no commit takes in this file, into which we write secrets, also if git has tracked it so far. */
export async function gitExclude(path: string, filepath: string): Promise<void> {
  await new LocalExcludes(path, "Secrets").add([toExcludeRule(filepath)]);
  if (!(await mayTrack(path, [filepath]))) return;
  const { stdout } = await runGit(["ls-files", "-t", "--", filepath], path);
  if (!stdout.startsWith("H ")) return;
  const args = ["update-index", "--force-remove", "--", filepath];
  await runGitChecked(args, path, `Failed to keep ${filepath} out of the versions`);
}
