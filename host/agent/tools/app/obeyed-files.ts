// What lies among documents for a command to run or obey, though nobody expects it there, and the panel
// hides most. Whoever made the folder could have `npx prettier` run a program of his. The user is told of
// each such file once: a warning that always shows is read by nobody.
import { type Dirent, existsSync, realpathSync } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, extname, isAbsolute, join, relative, resolve } from "node:path";
import { packagesAndCaches } from "#host/apps/files/packages-and-caches.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";

/**
 * These take nothing from a folder but what they are given, and Git and Python are kept from it by
 * `execute_command`. Any other program may run or obey what lies there, as `make` does with its Makefile.
 */
const heedless = new Set(
  [
    "[ [[ awk basename break cat cd cmp comm command continue cp cut date df diff dirname do done du echo elif else env esac",
    "exit export false fi file find fold for grep egrep fgrep head if iconv jq join less let ln local ls md5sum",
    "mkdir mktemp mv nl od paste printf pwd read readlink realpath rev rg rm rmdir sed seq set sha256sum shasum",
    "shift sleep sort split stat tac tail tee test then time timeout touch tr tree true uniq until wait wc",
    "which while xargs xxd",
    "7z bzip2 gunzip gzip tar unzip xz zcat zip curl wget scp ssh rsync git python python3",
    "exiftool ffmpeg ffprobe gs libreoffice ocrmypdf pandoc pdfinfo pdfimages pdflatex",
    "pdftk pdftoppm pdftotext pdfunite pdfseparate qpdf soffice sqlite3 tesseract wkhtmltopdf xelatex xmllint",
  ].flatMap((names) => names.split(" ")),
);

/** Some name programs in plain data, as `.prettierrc` its plugins and `package.json` what `npx` starts. */
const obeyed = new RegExp(
  [
    String.raw`^(node_modules|\.?venv|\.config|\.Rprofile|\.Renviron|latexmkrc|\w+file)$`,
    String.raw`^((package|deno|composer)\.jsonc?|(build|delegates|pom)\.xml|(conf|conftest|setup)\.py|requirements.*\.txt)$`,
    String.raw`^\..*(rc|\.([cm]?[jt]s|json[c5]?))$`,
    String.raw`\.(config\.\w+|toml|ya?ml|cfg|gradle(\.kts)?)$`,
    // Octave takes its functions from the folder, also `mean`.
    String.raw`\.m$`,
  ].join("|"),
  // As most systems find them.
  "i",
);

/** A shell puts the names of files in the place of `*`, and `tar` takes such a one for an option that names a program. */
const optionName = /^--?\w/;

const shell = /^(ba|da|fi|k|z)?sh$/;
/** Then the module is the program, such as pytest. */
const withModule = /(^|[\s/])python[\d.]*(\s+-\w+)*\s+-\w*m\s/;
const beforeProgram = "command|do|else|env|exec|if|sudo|then|time|timeout|while|xargs";
/** Where a shell, or a program such as `find`, takes a word for a program. */
const started = new RegExp(
  String.raw`(?<=^|[;|&(\x60\n]|\{\s|\s-(?:exec|ok)(?:dir)?\s|(?<![\w.-])(?:${beforeProgram})\s)\s*(?:(?:[-_]\S*|!|\d+[smhd]?|\{\}|[^\W_]\w*=[^\s(]*)\s+)*([^\s;|&()\x60{}<>=]+)(?!=)`,
  "g",
);
/** An argument that a program takes for no other one. */
const plainArgument = new RegExp(String.raw`^(?!(?:${beforeProgram})$)[\w./-]+$`);
const hereDocument = /<<-?\s*(['"]?)(\w+)\1(.*)\n[^]*?\n\s*\2(?=\n|$)/g;
/** What may hold the same signs, and starts nothing. */
const inert =
  /(?<=^|\n)[ \t]*#[^$`\n]*|'[^']*'|"(?:[^"$`]|\$(?!\())*"|\$\{[^}]*\}|\$\(\([^()`]*\)\)|[<>]&|\\\n/g;

/** With these, git uses a repository among the documents as a remote, and there runs its hooks and obeys its settings. */
const allowsFolders = /\bprotocol\.(\w+\.)?allow\b|\bGIT_ALLOW_PROTOCOL\b/i;
const ofRepository = /^(\.git|config|hooks)$/i;

/** The names of what a program may run or obey in its folder; null for none. */
function findObeyed(program: Program, folder: string): RegExp | null {
  const names = findNames(program, folder);
  if (!allowsFolders.test([program.command, ...(program.args ?? [])].join(" "))) return names;
  return names ? new RegExp(`${ofRepository.source}|${names.source}`, "i") : ofRepository;
}

const nameOf = (path: string) => basename(path).replace(/\.(cmd|exe)$/i, "");

/** Such as `.venv/bin/python`: whatever its name, whoever made the folder may have written it. */
const isOfFolder = (path: string, folder: string) =>
  /[/\\]/.test(path) && (!isAbsolute(path) || isWithin(folder, path));

function readCommand({ command, args = [] }: Program) {
  const isShell = shell.test(nameOf(command));
  const script = isShell
    ? args.filter((arg) => !arg.startsWith("-")).join("\n")
    : [command, ...args.map((arg) => (plainArgument.test(arg) ? arg : "_"))].join(" ");
  const code = script.replaceAll(hereDocument, "$3").replaceAll(inert, "_");
  return { isShell, code, programs: Array.from(code.matchAll(started), ([, path = ""]) => path) };
}

function findNames(program: Program, folder: string): RegExp | null {
  const { isShell, code, programs } = readCommand(program);
  const isHeedless = (path: string) => heedless.has(nameOf(path)) && !isOfFolder(path, folder);
  if (withModule.test(code) || !programs.every(isHeedless)) return obeyed;
  return isShell && code.includes("*") ? optionName : null;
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
  if (!extname(path) || [obeyed, script].some((names) => names.test(basename(path))))
    // Of a link, the place: `venv/bin/python` leads to the installed one.
    ownFiles.add(join(await findRealPath(dirname(path)), basename(path)));
}

interface UnknownObeyed {
  /** Relative to the folder. */
  paths: string[];
  /** The model has not made all of them. */
  hasOthers: boolean;
}

/** An app runs its own files anyway: `isApp` leaves only those in other places. */
export async function listUnknownObeyed(
  program: Program,
  folder: string,
  isApp: boolean,
): Promise<UnknownObeyed> {
  const known = new Set(readSettings().knownToolFiles);
  const place = await findRealPath(folder);
  const isUnknown = (path: string) => !known.has(path);
  const found = isApp ? [] : (await listObeyed(program, place)).filter(isUnknown);
  const scripts = (await findNamed(program, place, isApp)).filter(isUnknown);
  const named = scripts.filter((path) => !ownFiles.has(path) && !found.includes(path));
  return {
    paths: [...named, ...found].map((path) => relative(place, path)),
    hasOthers: found.some((path) => !ownFiles.has(path)),
  };
}

/** Once a command has run, the user has been told what lay there, and the rest is its own. */
export async function rememberObeyed(
  program: Program,
  folder: string,
  isApp: boolean,
): Promise<void> {
  const place = await findRealPath(folder);
  const found = await findNamed(program, place, isApp);
  if (!isApp) found.push(...(await listObeyed(program, place)));
  const known = new Set(readSettings().knownToolFiles);
  const others = found.filter((path) => !known.has(path));
  if (others.length > 0) writeSettings({ knownToolFiles: [...known, ...others].slice(-mostKnown) });
}

const script = /\.([cm]?[jt]s|bat|cmd|command|jl|lua|php|pl|ps1|py|r|rb|(ba|z)?sh)$/i;

/** What the same command unpacks, nobody knows before. Even git and Python may then run or obey some of it. */
const archive = /\.(7z|rar|t[bgx]z2?|tar(\.\w+)?|zip)$/i;

/**
 * The scripts of the folder that a command names, and what these may import. The user may take a stranger's for one of the
 * model.
 */
async function findScripts({ command, args = [] }: Program, folder: string): Promise<string[]> {
  const written = [command, ...args].flatMap((word) => [word, ...word.split(/[\s"'`;|&()<>=]+/)]);
  const matching = await Promise.all(written.map((word) => findByEnding(word, folder)));
  const words = [...written, ...matching.flat()];
  const { isShell, programs } = readCommand({ command, args });
  const startsMore = isShell && obeysPlace({ command, args }, folder);
  const isProgram = (word: string) =>
    programs.includes(word) &&
    isOfFolder(word, folder) &&
    // Else its folder is named.
    !word.split(/[/\\]/).some((name) => obeyed.test(name));
  const isObeyed = (word: string) =>
    script.test(word) || isProgram(word) || (startsMore && archive.test(word));
  const isThere = (path: string) => isWithin(folder, path) && existsSync(path);
  const found = new Set(
    words
      .filter(isObeyed)
      .map((word) => resolve(folder, word))
      .filter(isThere),
  );
  const folders = new Set([...found].filter((path) => path.endsWith(".py")).map(dirname));
  for (const path of (await Promise.all(Array.from(folders, listModules))).flat()) found.add(path);
  return [...found];
}

const findNamed = async (program: Program, folder: string, isApp: boolean): Promise<string[]> => [
  ...(isApp ? [] : await findScripts(program, folder)),
  ...(obeysPlace(program, folder) ? findOtherPlaces(program, folder) : []),
];

/** Whether a command may run or obey what lies where it works, if nothing keeps it from that. */
const obeysPlace = (program: Program, folder: string): boolean =>
  findNames(program, folder) === obeyed ||
  [program.command, ...(program.args ?? [])]
    .flatMap((word) => word.split(/[\s"'`;|&()<>=]+/))
    .some((word) => /^(git|python3?)$/.test(nameOf(word)));

const entering = /(?<![^\s;&|({])(?:cd|pushd|-C)\s+(?:"([^"]+)"|'([^']+)'|((?:\\ |[^\s;&|)])+))/g;

/** The folders elsewhere in which a command works. Python is kept from obeying only this one. */
export function findOtherPlaces({ command, args = [] }: Program, folder: string): string[] {
  const words = [command, ...args];
  // A script has its own quotes.
  const options = words.map((word, index) => (words[index - 1] === "-C" ? `"${word}"` : word));
  const found = new Set<string>();
  let place = folder;
  for (const [entry, ...paths] of options.join(" ").matchAll(entering)) {
    const path = (paths.find(Boolean) ?? "")
      .replaceAll("\\ ", " ")
      .replace(/^(~|\$HOME)(?=\/|$)/, homedir());
    // A subshell ends where it began.
    const next = [place, folder].map((from) => resolve(from, path)).find((one) => existsSync(one));
    if (!next) continue;
    found.add(realpathSync(next));
    if (!entry.startsWith("-C")) place = next;
  }
  return [...found].filter((path) => !isWithin(folder, path) && !isWithin(path, homedir()));
}

/** What a shell may put in the place of a word such as `old/*.py`. */
async function findByEnding(word: string, folder: string): Promise<string[]> {
  const [, place = "", ending = ""] = /^([^*]*\/)?[^/]*\*([^/*]*)$/.exec(word) ?? [];
  const path = resolve(folder, place);
  if (![script, archive].some((names) => names.test(ending)) || !isWithin(folder, path)) return [];
  const names = await readdir(path).catch(() => []);
  return names.flatMap((name) => (name.endsWith(ending) ? join(place, name) : []));
}

/**
 * What a Python script can import from beside it. Not only its `helpers` may lie there: a `lxml`, too, which an installed
 * package takes where it finds one.
 */
async function listModules(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => []);
  const paths = names.map((name) => join(folder, name, name.endsWith(".py") ? "" : "__init__.py"));
  return paths.filter((path) => existsSync(path));
}

/** A command may have removed its folder. */
const findRealPath = (folder: string) => realpath(folder).catch(() => folder);

async function listObeyed(program: Program, folder: string): Promise<string[]> {
  const home = await findRealPath(homedir());
  // What lies in the home folder itself is the user's own.
  const names = findObeyed(program, folder);
  if (!names || isWithin(folder, home)) return [];
  const found: string[] = [];
  // Whoever has so many among his documents is used to them.
  let level = [folder];
  while (level.length > 0 && found.length < mostListed) {
    const places = await mapConcurrently(level, 32, (one) => listObeyedIn(one, names));
    found.push(...places.flatMap((place) => place.found));
    level = places.flatMap((place) => place.folders);
  }
  found.splice(mostListed);
  // Programs also look further up, and the folder may be only a part of what a stranger has sent.
  for (let place = dirname(folder); place !== home; place = dirname(place)) {
    found.push(...(await listObeyedIn(place, names)).found);
    if (place === dirname(place)) break;
  }
  return found;
}

async function listObeyedIn(
  folder: string,
  names: RegExp,
): Promise<{ found: string[]; folders: string[] }> {
  // One further up may be closed to us.
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
  const pathOf = ({ name }: Dirent) => join(folder, name);
  const isLookedInto = (entry: Dirent) =>
    entry.isDirectory() && entry.name !== ".git" && !packagesAndCaches.has(entry.name);
  return {
    found: entries.filter(({ name }) => names.test(name)).map(pathOf),
    folders: entries.filter(isLookedInto).map(pathOf),
  };
}
