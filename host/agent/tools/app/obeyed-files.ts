// What lies among documents for a command to run or obey, though nobody expects it there, and the panel
// hides most. Whoever made the folder could have `npx prettier` run a program of his. The user is told of
// each such file once: a warning that always shows is read by nobody.
import type { Dirent } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, relative } from "node:path";
import { packagesAndCaches } from "#host/apps/files/packages-and-caches.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";

/** Programs with the files that they obey. Git and Python need no warning: `execute_command` has them obey none. */
const habits: [program: RegExp, file: RegExp][] = [
  [
    programs("node|np[mx]|pnpm|yarn|bunx?|deno|uvx?|prettier|marp|R|Rscript|latexmk"),
    // Some name programs in plain data, as `.prettierrc` its plugins and `package.json` what `npx` starts.
    new RegExp(
      [
        String.raw`^(node_modules|\.venv|\.config|\.Rprofile|\.Renviron)$`,
        String.raw`^((package|deno)\.jsonc?|pnpm-workspace\.yaml|(bunfig|uv|pyproject)\.toml|latexmkrc)$`,
        String.raw`^\..*(rc|\.([cm]?[jt]s|json[c5]?|ya?ml|toml))$`,
        String.raw`\.config\.\w+$`,
      ].join("|"),
      // As most systems find them.
      "i",
    ),
  ],
  [programs("g?make"), /^(gnu)?makefile$/i],
  // Takes its functions from the folder, also `mean`.
  [programs("octave(-cli)?"), /^\.octaverc$|\.m$/i],
  // A shell puts the names of files in the place of `*`, and `tar` takes such a one for an option that names a program.
  [programs("(ba|da|fi|k|z)?sh"), /^--?\w/],
];

function programs(names: string): RegExp {
  return new RegExp(String.raw`(?<![\w.-])(${names})(\.(cmd|exe))?(?![\w.-])`);
}

const mostListed = 200;
/** The settings hold them, which are read all the time. */
const mostKnown = 500;

/** What the model itself has made. By a command, it could do all that such a file can. */
const ownFiles = new Set<string>();

interface Program {
  command: string;
  args?: string[] | undefined;
}

export async function noteOwnFile(path: string): Promise<void> {
  if (habits.some(([, file]) => file.test(basename(path)))) ownFiles.add(await findRealPath(path));
}

interface UnknownObeyed {
  /** Relative to the folder. */
  paths: string[];
  /** The model has not made all of them. */
  hasOthers: boolean;
}

export async function listUnknownObeyed(program: Program, folder: string): Promise<UnknownObeyed> {
  const known = new Set(readSettings().knownToolFiles);
  const place = await findRealPath(folder);
  const found = (await listObeyed(program, place)).filter((path) => !known.has(path));
  return {
    paths: found.map((path) => relative(place, path)),
    hasOthers: found.some((path) => !ownFiles.has(path)),
  };
}

/** Once a command has run, the user has been told what lay there, and the rest is its own. */
export async function rememberObeyed(program: Program, folder: string): Promise<void> {
  const found = await listObeyed(program, await findRealPath(folder));
  const known = new Set(readSettings().knownToolFiles);
  const others = found.filter((path) => !known.has(path));
  if (others.length > 0) writeSettings({ knownToolFiles: [...known, ...others].slice(-mostKnown) });
}

/** A command may have removed its folder. */
const findRealPath = (folder: string) => realpath(folder).catch(() => folder);

async function listObeyed({ command, args = [] }: Program, folder: string): Promise<string[]> {
  const home = await findRealPath(homedir());
  // What lies in the home folder itself is the user's own.
  const words = [command, ...args].join(" ");
  const obeyed = habits.flatMap(([program, file]) => (program.test(words) ? file : []));
  if (obeyed.length === 0 || isWithin(folder, home)) return [];
  const found: string[] = [];
  // Whoever has so many among his documents is used to them.
  let level = [folder];
  while (level.length > 0 && found.length < mostListed) {
    const places = await mapConcurrently(level, 32, (one) => listObeyedIn(one, obeyed));
    found.push(...places.flatMap((place) => place.found));
    level = places.flatMap((place) => place.folders);
  }
  found.splice(mostListed);
  // Programs also look further up, and the folder may be only a part of what a stranger has sent.
  for (let place = dirname(folder); place !== home; place = dirname(place)) {
    found.push(...(await listObeyedIn(place, obeyed)).found);
    if (place === dirname(place)) break;
  }
  return found;
}

async function listObeyedIn(
  folder: string,
  obeyed: RegExp[],
): Promise<{ found: string[]; folders: string[] }> {
  // One further up may be closed to us.
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
  const pathOf = ({ name }: Dirent) => join(folder, name);
  const isLookedInto = (entry: Dirent) =>
    entry.isDirectory() && entry.name !== ".git" && !packagesAndCaches.has(entry.name);
  return {
    found: entries.filter(({ name }) => obeyed.some((file) => file.test(name))).map(pathOf),
    folders: entries.filter(isLookedInto).map(pathOf),
  };
}
