import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, delimiter, isAbsolute, join } from "node:path";
import { parseEnv } from "node:util";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import {
  readProjectText,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import {
  findPastedKeys,
  isDotenvName,
  isSecretPath,
  maskPrinted,
} from "#host/base/secret-files.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { gitExclude } from "#host/git/local-excludes.ts";
import { followLink } from "./files/linked-file.ts";
import { readManifest } from "./files/workspace.ts";
import {
  hasOwnServer,
  readDependencies,
  readsEnvLocal,
  runsPart,
  usesFramework,
} from "./framework.ts";

export const envLocalName = ".env.local";

/** A quoted value may span lines if its closing quote ends one. Anything else is a single line. */
const statement =
  /[^#=\n]+=[ \t]*(?:"(?:\\"|\\(?!")|[^"\\])*"|'[^']*'|`[^`]*`)[ \t]*(?:#[^\n]*|\r)?(?:\n|$)|[^\n]*\n|[^\n]+/g;

/** Reads the variables of a text such as `.env.local`, in their order; comments are left out. */
export function parseEnvFile(text: string): EnvVar[] {
  return (text.match(statement) ?? []).flatMap((lines) => parseAssignment(lines) ?? []);
}

/** Stands before the names in a file that shells read, too. */
const forShells = /^export\s+/;

function parseAssignment(lines: string): EnvVar | undefined {
  const assignment = lines.trim();
  const equals = assignment.indexOf("=");
  if (assignment.startsWith("#") || equals < 1) return undefined;
  const value = readValue(assignment.slice(equals + 1));
  return { key: assignment.slice(0, equals).trim().replace(forShells, ""), value };
}

/** A quote that is never closed belongs to the value, and so does a "#" within a word, as in a colour. */
function readValue(written: string): string {
  const text = written.trim();
  const double = /^"(.*?)(?<!\\)"/s.exec(text);
  if (double) return double[1]!.replaceAll('\\"', '"');
  const literal = /^(['`])(.*?)\1/s.exec(text)?.[2];
  return literal ?? (/^["'`]/.test(text) ? text : written.replace(/\s#.*/s, "").trim());
}

/** The opposite of `parseEnvFile`; without a line feed at its end. */
export function serializeEnvFile(entries: readonly EnvVar[]): string {
  return entries.map(({ key, value }) => `${key}=${quote(value)}`).join("\n");
}

function quote(value: string): string {
  if (!/[\s#"'`=&?]/.test(value)) return value;
  // Behind a backslash too, a double quote ends the value for Node.js and Vite. Within double quotes "\n"
  // is a line break: a key that is pasted on one line means it so, but never the path of a folder.
  const isLiteral = /"|\\$|^(?:[a-z]:)?\\/i.test(value);
  const mark = isLiteral && ["'", "`"].find((one) => !value.includes(one));
  return mark ? mark + value + mark : `"${value.replaceAll('"', '\\"')}"`;
}

/**
 * Puts what `change` returns in the place of each variable, or nothing for null, and keeps the rest
 * byte for byte.
 */
export function mapEnvText(text: string, change: (entry: EnvVar) => EnvVar | null): string {
  return text.replace(statement, (lines) => {
    const entry = parseAssignment(lines);
    const changed = entry && change(entry);
    if (changed === entry) return lines;
    if (!changed) return "";
    const start = forShells.exec(lines.trimStart())?.[0] ?? "";
    const end = /\r?\n$/.exec(lines)?.[0] ?? "";
    return start + serializeEnvFile([changed]) + commentOf(lines) + end;
  });
}

/** What stands behind the value, with the blank before it. */
function commentOf(lines: string): string {
  const lastQuote = Math.max(...['"', "'", "`"].map((mark) => lines.lastIndexOf(mark)));
  return /\s#.*/.exec(lines.slice(lastQuote + 1))?.[0].trimEnd() ?? "";
}

/** By key: the new value, or null to remove the variable. */
export type EnvChanges = Record<string, string | null>;

/** Changes only these variables. New ones go last. */
export function changeEnvText(text: string, changes: EnvChanges): string {
  const values = new Map(Object.entries(changes));
  const missing = new Map(values);
  const changed = mapEnvText(text, (entry) => {
    const value = values.get(entry.key);
    missing.delete(entry.key);
    // Apps may read less than is meant: what stands behind a "#" without quotes is a comment to them, and
    // earlier versions of the application wrote a double quote so that no app read it right.
    if (value === undefined || (value === entry.value && !/["#]/.test(value))) return entry;
    return value === null ? null : { key: entry.key, value };
  });
  const lineEnd = text.includes("\r\n") ? "\r\n" : "\n";
  const added = [...missing].flatMap(([key, value]) =>
    value === null ? [] : serializeEnvFile([{ key, value }]) + lineEnd,
  );
  const isLineOpen = added.length > 0 && changed !== "" && !changed.endsWith("\n");
  return changed + (isLineOpen ? lineEnd : "") + added.join("");
}

/** The texts before and after a change of ours; null stands for no file. */
export interface EnvChange {
  before: string | null;
  written: string | null;
}

/** Takes a change back. Variables that somebody else has changed since stay. */
export function revertEnvText(text: string | null, { before, written }: EnvChange): string | null {
  if (text === null || text === written) return text && before;
  const [old, own, now] = [before, written, text].map((one) =>
    Object.fromEntries(parseEnvFile(one ?? "").map(({ key, value }) => [key, value])),
  );
  const ownKeys = Object.keys({ ...old, ...own }).filter(
    (key) => old![key] !== own![key] && now![key] === own![key],
  );
  const changes = Object.fromEntries(ownKeys.map((key) => [key, old![key] ?? null]));
  return changeEnvText(text ?? "", changes);
}

export async function readEnvLocalIfExists(app: { appPath: string }): Promise<string | null> {
  const { folder, path } = await followLink(app.appPath, envLocalName);
  return readProjectText(folder, path);
}

export async function readEnvEntries(app: { appPath: string }): Promise<EnvVar[]> {
  return parseEnvFile((await readEnvLocalIfExists(app)) ?? "");
}

/** Also those of the parts of a workspace, or of a server in a folder of its own. */
const variableFiles = "{,*/,*/*/}.env{,.development,.production}{,.local}";

export async function readVariableFiles(appPath: string, files = variableFiles) {
  const { glob } = await import("tinyglobby");
  const ignore = ["**/node_modules/**", "**/.git/**"];
  const options = { cwd: appPath, dot: true, expandDirectories: false, followSymbolicLinks: false };
  const names = await glob(files, { ...options, ignore });
  const read = (name: string) => readProjectText(appPath, name).catch(() => null);
  return Promise.all(
    names.toSorted().map(async (name) => ({ name, text: (await read(name)) ?? "" })),
  );
}

export interface ServerVariables {
  /** What `.env.local` holds for a server that does not read it. */
  given: NodeJS.Dict<string>;
  /** What the app's files hold, whoever reads them. */
  stored: EnvVar[];
}

export const readServerVariables = async (appPath: string): Promise<ServerVariables> => ({
  given: await readGivenVariables(appPath),
  stored: (await readVariableFiles(appPath)).flatMap(({ text }) => parseEnvFile(text)),
});

/**
 * Vite follows its own by itself, if they are in its folder. The packages that the app's command installs depend on
 * the other.
 */
const ofFramework = /^(?:VITE_.*|NODE_ENV)$/;

/** A command, with the scripts of the project that it names. */
async function readCommands(appPath: string, command: string): Promise<string> {
  const manifest = await readManifest(appPath, "").catch(() => null);
  const scripts = new Map(Object.entries(Object(manifest?.scripts)));
  const named = command.split(/[\s;&|"']+/).map((word) => scripts.get(word));
  return [command, ...named].join(" ");
}

/** As in `prisma db push && next dev`. Such tools read `.env` alone. */
const changesDatabase = /migrat|seed|\bpush\b/;

/**
 * Without these the server would lack what the user has set, and stay on the database of its `.env` while it is
 * shown, or tested, with another one.
 */
async function readGivenVariables(appPath: string): Promise<NodeJS.Dict<string>> {
  const isPart = await runsPart(appPath);
  // Beside the framework, a server in a folder of its own may run, with the `.env` there.
  if (!isPart && (await readsEnvLocal(appPath))) {
    const started = await readCommands(appPath, await readCommands(appPath, "predev dev"));
    const isMigrated = changesDatabase.test(started);
    return readReplacements(appPath, (name) => isMigrated || name !== ".env", "development");
  }
  const text = await readEnvLocalIfExists({ appPath }).catch(() => null);
  const kept = isPart ? /^NODE_ENV$/ : ofFramework;
  const variables = Object.entries(parseEnv(text ?? "")).filter(([name]) => !kept.test(name));
  // Turborepo hands on none but those that its own settings name.
  if (isPart && variables.length > 0) variables.unshift(["TURBO_ENV_MODE", "loose"]);
  return Object.fromEntries(variables);
}

const namesBehind = (start: string) =>
  new RegExp(String.raw`(?=\.env)(?<=(?:${start})["']?(?:[^\s"']*/)?)\.env[\w.]*`, "g");

/** As `node --env-file=.env.production seed.js` and `dotenv -e .env.production -- prisma db push` do. */
const namedFile = namesBehind(String.raw`\s(?:--env-file[\w-]*|-e)[= ]`);

/** As `source .env` and `export $(cat .env | xargs)` do: what the shell reads replaces what it is given. */
const loadedFile = namesBehind(
  String.raw`\bsource\s|(?:^|[\s;&({])\.\s|(?:\$\(|\bsource <\(|\x60)[^)\x60\n]*\s`,
);

/** What runs on another computer, or in a container, has files and variables of its own. In a script, others may follow. */
const elsewhere =
  /^(?:ssh|docker(?: compose)? exec)\s.*|\s(?:ssh|docker(?: compose)? exec)\s(?:'[^']*'|"[^"]*"|[^'";&|\n])*/gs;

/**
 * What a command has to be given. Most scripts read none but `.env`: a migration would change the database there,
 * while the preview shows another. Who names `.env` may mean either.
 */
export async function readCommandVariables(
  appPath: string,
  command: string,
): Promise<NodeJS.Dict<string>> {
  const own = command.replace(elsewhere, "");
  if (!own) return {};
  const commands = (await readCommands(appPath, command)).replace(elsewhere, "");
  const named = [...(own.match(namedFile) ?? []), ...(commands.match(loadedFile) ?? [])];
  const variables = await readReplacements(appPath, () => true, commands);
  const names = Object.keys(variables).join(", ");
  if (names && named.includes(".env") && !named.includes(envLocalName))
    throw new Error(
      `Nothing was run. The preview has other values of ${names} than .env: those of .env.local. To use these, name .env.local after it. To use those of .env, name only a copy of it, such as .env.live.local.`,
    );
  return named.every((name) => [".env", envLocalName].includes(name)) ? variables : {};
}

/** Tests may empty their database, and read its address from `.env.test`. A migration may have the name "add_test_results". */
const runsTests =
  /(?<![\w-]|--name[ =])(?:--)?(?:(?:vi|py|unit)?tests?|phpunit|r?spec|jest|mocha|ava|cypress|playwright|e2e)(?![\w-])/i;

/** Whether a command is for what a file such as `.env.production` is for, and may read it. One as `web/.env.local` is for all. */
function isFor(command: string, name: string): boolean {
  const purpose = basename(name).replaceAll(/^\.env\W?|\W?local$/g, "");
  if (purpose === "test") return runsTests.test(command);
  return purpose === "" || command.split(/\W+/).includes(purpose);
}

/**
 * What `.env.local` has in the place of values of the `.env` files that `counts` returns true for. Where other files
 * that are for the same as the command have a value of their own, it is left to that.
 */
async function readReplacements(
  appPath: string,
  counts: (name: string) => boolean,
  command: string,
): Promise<NodeJS.Dict<string>> {
  const text = await readEnvLocalIfExists({ appPath }).catch(() => null);
  if (!text) return {};
  const files = (await readVariableFiles(appPath, "{,*/,*/*/}.env*"))
    .filter(({ name }) => name !== envLocalName && isSecretPath(name) && isFor(command, name))
    .map((file) => ({ ...file, values: parseEnv(file.text) }));
  const expands = await expandsReferences(appPath);
  const entries = Object.entries(parseEnv(text)).filter(([key, value = ""]) => {
    const others = files.filter(({ values }) => key in values);
    const replaced = others.filter(({ name }) => basename(name) === ".env");
    return (
      !ofFramework.test(key) &&
      // Each server has its own, where the pages look for it.
      key !== "PORT" &&
      others.every(({ values }) => replaced.some((one) => one.values[key] === values[key])) &&
      replaced.some(({ name, values }) => counts(name) && values[key] !== value) &&
      // Only the framework puts a variable in the place of its name.
      !(expands && /(?<!\\)\$/.test(value))
    );
  });
  const read = (value = "") => (expands ? value.replaceAll(escaped, "$") : value);
  return Object.fromEntries(entries.map(([key, value]) => [key, read(value)]));
}

/** The variables of all the files that an app reads. */
async function readDotenvFiles(appPath: string): Promise<EnvVar[]> {
  const names = (await readdir(appPath).catch(() => [])).filter(isDotenvName);
  const texts = await Promise.all(
    names.map((name) => readProjectText(appPath, name).catch(() => "")),
  );
  return texts.flatMap((text) => parseEnvFile(text ?? ""));
}

/**
 * Frameworks put another variable in the place of "$NAME", and nothing where there is none: a password would
 * reach the app without its end. Other programs know no backslash before it.
 */
async function expandsReferences(appPath: string): Promise<boolean> {
  const dependencies = await readDependencies(appPath).catch(() => ({}));
  if (!usesFramework(dependencies)) return false;
  return !(await hasOwnServer(appPath)) && !(await runsPart(appPath));
}

const escaped = String.raw`\$`;

/**
 * Returns what to write so that the app reads a value as the user has typed it. Only what names a variable, or
 * has a default as "${PORT:-3000}", is meant as a reference.
 */
export async function readReferenceWriter(
  appPath: string,
  addedKeys: readonly string[] = [],
): Promise<(value: string) => string> {
  if (!(await expandsReferences(appPath))) return (value) => value;
  const keys = (await readDotenvFiles(appPath)).map(({ key }) => key);
  const known = new Set([...keys, ...addedKeys, ...Object.keys(userEnvironment())]);
  return (value) =>
    value
      .replaceAll(escaped, "$")
      .replaceAll(/\$(?:\{\w+:-[^{}]*\}|\{?(\w*))/g, (found, name?: string) =>
        name === undefined || known.has(name) ? found : `\\${found}`,
      );
}

/** The opposite of `readReferenceWriter`. */
export const readReferences = async (appPath: string, value: string): Promise<string> =>
  (await expandsReferences(appPath)) ? value.replaceAll(escaped, "$") : value;

const secretKey = /key(?!cloak|word)|secret|token|pass|pwd|credential/i;

/** Many have another name, as GITHUB_PAT or a webhook's address. */
const isSecret = ({ key, value }: EnvVar): boolean =>
  secretKey.test(key) || findPastedKeys(maskPrinted(value)).length > 0;

/** A shorter value also stands for other things. */
const shortestSecret = 8;

/** Each secret is looked for in all of these: in a stranger's file, for minutes in which nothing else runs. */
const mostOpen = 1000;

/** What programs get from the user's shell, where many have their keys. Others there name places, as PATH does. */
const readShellVariables = (): EnvVar[] =>
  Object.entries(userEnvironment()).flatMap(([key, value = ""]) =>
    value.split(delimiter).some((place) => isAbsolute(place) && existsSync(place))
      ? []
      : { key, value },
  );

/**
 * Returns what hides the secrets of an app and of the user's shell in a text that a program has printed, which a
 * model is to read.
 */
export async function readPrintedMask(appPath: string): Promise<(text: string) => string> {
  const ofApp = await readDotenvFiles(appPath);
  const entries = [
    ...ofApp.map(({ key, value }) => ({ key, value: value.replaceAll(escaped, "$") })),
    ...readShellVariables(),
  ];
  // A local database often has "postgres" as its name, its user and its password. Another has "password", which
  // names fields and links of each page to sign in. The user's name may look like a key, and is in each path that a
  // program prints.
  const others = entries.flatMap((entry) => (isSecret(entry) ? [] : maskPrinted(entry.value)));
  const open = [appPath, homedir(), "password Password", ...others.slice(0, mostOpen)];
  const secrets = entries
    .flatMap((entry) => [
      ...(isSecret(entry) ? [entry.value, ...findPastedKeys(entry.value)] : []),
      ...passwordsOf(entry.value),
    ])
    .filter((value) => value.length >= shortestSecret && !open.some((one) => one.includes(value)));
  return (text) => maskPrinted(text, secrets);
}

/** An address that is taken apart prints its password alone, and decoded by a database's client. */
function passwordsOf(address: string): string[] {
  const password = URL.parse(address)?.password ?? "";
  try {
    return [password, decodeURIComponent(password)];
  } catch {
    return [password];
  }
}

/**
 * Reads, changes and writes an app's `.env.local` under its lock. Null stands for no file. It holds
 * keys, which other users of the machine must not read. Several apps may share one by links.
 */
export async function rewriteEnvLocal(
  appPath: string,
  change: (text: string | null) => string | null,
): Promise<void> {
  const { folder, path } = await followLink(appPath, envLocalName);
  await withKeyedLock(`filewrite:${join(folder, path)}`, async () => {
    const before = await readProjectText(folder, path);
    const after = change(before);
    if (after === before) return;
    if (after !== null) await gitExclude(appPath, envLocalName);
    await (after === null
      ? removeProjectEntry(appPath, envLocalName)
      : writeProjectFile(folder, path, after, { mode: 0o600 }));
  });
}
