import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { devNull, homedir } from "node:os";
import { join, resolve, sep } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { largeFileLimit, readProjectFile } from "#host/base/project-folder.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { writeIgnoreRules } from "./ignore-rules.ts";
import { writeOwnHooks } from "./own-hooks.ts";
import { assertOwnRepository, findRepository, isEndless } from "./repository-links.ts";

type Setting = readonly [key: string, value: string];

/**
 * A folder that comes from elsewhere brings its own `.git/config`, which can name programs for git
 * to run, send a token astray, or have a file overwritten. For these settings the repository's word does not count, only the
 * user's own; without one, this value holds.
 */
const neutralValues: [key: RegExp, value: string, otherKey?: string][] = [
  [/^filter\..*\.(clean|smudge|process)$/, ""],
  [/^diff\..*\.textconv$/, "cat"],
  [/^diff\.(.*\.command|external)$/, "true"],
  [/^merge\..*\.driver$/, "git merge-file --marker-size=%L %A %O %B"],
  // As a path, the name of a tool leads to any file, and git runs that.
  [/^(diff|merge)\.(gui)?tool$/, ""],
  [
    /^(alias\..*|(browser|difftool|guitool|mergetool)\..*\.(cmd|path)|interactive\.difffilter)$/,
    "",
  ],
  // Git starts these also where no terminal is, as for "help" and "grep -O".
  [/^core\.pager$/, "cat"],
  [/^pager\..*$/, "false"],
  [/^man\..*\.(cmd|path)$/, "man"],
  [/^instaweb\.(httpd|modulepath)$/, ""],
  [/^sendemail\.(.*\.)?(cc|header|to)cmd$/, "true"],
  [/^(imap\.tunnel|sendemail\.(.*\.)?(sendmailcmd|smtpserver))$/, "false"],
  [/^core\.sshcommand$/, "ssh"],
  [/^core\.(alternaterefscommand|askpass|gitproxy)$/, ""],
  [/^(credential\.(.*\.)?helper|gpg\.ssh\.defaultkeycommand|sequence\.editor)$/, ""],
  [/^gpg\.(.*\.)?program$/, "gpg"],
  [/^lfs\.(customtransfer|extension)\..*\.(clean|path|smudge)$/, "false"],
  [/^(gc\.recentobjectshook|lfs\.(.*\.)?standalonetransferagent)$/, ""],
  [/^remote\..*\.(proxy|vcs)$/, ""],
  // Of these git takes the first value, the repository's. They run here where the remote is a folder.
  [/^remote\..*\.(receivepack|uploadpack)$/, "never", "protocol.file.allow"],
  [/^submodule\..*\.update$/, "checkout"],
  // Git reads the list of a rebase line by line, and a format may add one that runs a program.
  [/^rebase\.instructionformat$/, "%s"],
  [/^trailer\..*\.(cmd|command)$/, ""],
  [/^tar\.(tar\.gz|tgz)\.command$/, "gzip -cn"],
  [/^tar\..*\.command$/, "false"],
  [/^http\.(.*\.)?sslverify$/, "true"],
  [/^http\.(.*\.)?(curloptresolve|proxy)$/, ""],
  // In the place of any file.
  [/^http\.(.*\.)?savecookies$/, "false"],
];

/** A path can also begin with `~name/` or `%(prefix)/`, and newer git knows more: where they lead, only git can tell. */
const isPlainPath = /^(~\/|[^~%:])/;

/** Settings that name a file which git reads. */
const namesFile =
  /^(blame\.ignorerevsfile|commit\.template|core\.attributesfile|diff\.orderfile|mailmap\.file|http\.(.*\.)?cookiefile|(.+\.)?fsck\.skiplist)$/;

/** Both do only what their names say; without git-crypt, secrets would be committed in the clear. */
const knownProgram = /^"?(\/(usr|opt)\/([\w-]+\/)+)?git-(lfs|crypt)"? [\w %=-]+$/;

const inEveryRun: Setting[] = [
  // A project's folder that looks like a repository itself could take another one's history.
  ["safe.bareRepository", "explicit"],
  ["core.fsmonitor", "false"],
  ["protocol.ext.allow", "never"],
  // Git would refuse to save files before they have our line endings.
  ["core.safecrlf", "false"],
  // On Linux, git leaves a new version to the system's cache. A power cut within half a minute would then
  // empty its objects, and with them the branch: no version could be read any more.
  ["core.fsync", "committed,reference"],
  // Git would wait for the disk after each new file, and not once for all.
  ["core.fsyncMethod", "batch"],
  // What we read, whatever the user wants to see in a terminal.
  ["status.showUntrackedFiles", "normal"],
  ["i18n.logOutputEncoding", "UTF-8"],
  // As we write messages.
  ["i18n.commitEncoding", "UTF-8"],
  // The others count more than the first.
  ...["ui", "diff", "grep", "push", "remote", "status", "transport"].map((output): Setting => [
    `color.${output}`,
    "false",
  ]),
  // Names beyond ASCII stay readable.
  ["core.quotePath", "false"],
  ["log.showSignature", "false"],
];

let isFolderOfApp = (_folder: string): boolean => false;

/** Tells which folders are those of apps. The others are documents, and nothing that lies there may run. */
export function recognizeApps(isApp: typeof isFolderOfApp): void {
  isFolderOfApp = isApp;
}

const decidesContents = /^(filter\..*|merge\..*\.driver)$/;

/**
 * A filter may encrypt files or leave keys out, and a merge driver may keep the settings of a branch. Without
 * them git would commit something else and say nothing. So they count for an app that runs on this machine
 * anyway. In one in a container, git reads files that have a filter and refuses to store them. Where both may
 * follow, the repository itself says which filters are required.
 */
function keepContents(cwd: string, settings: Setting[], storesFiles?: boolean): Setting[] {
  const ofContents = settings.filter(([key]) => decidesContents.test(key));
  if (ofContents.length === 0 || !isFolderOfApp(cwd)) return settings;
  if (!appsAreIsolated()) return settings.filter((setting) => !ofContents.includes(setting));
  if (storesFiles === undefined) return settings;
  const filters = ofContents.filter(([key]) => key.startsWith("filter."));
  const required = String(storesFiles);
  return [
    ...settings,
    ...filters.map(([key]): Setting => [key.replace(/\w+$/, "required"), required]),
  ];
}

interface Override {
  settings: Setting[];
  /** Newer git also runs hooks that the settings name, wherever `core.hooksPath` leads. */
  hooks: { name: string; isOfRepository: boolean }[];
  /** The repository wants its files to be elsewhere, where a reset would overwrite any. */
  hasOwnWorkTree: boolean;
  signing: Setting[];
  userHooks: string | undefined;
  ignoreFile: string | undefined;
}

/** By folder, as long as its configuration stays the same. */
const known = new Map<string, Override & { stamp: string }>();

/** Returns what git prints in a folder. */
type ReadGit = (args: readonly string[], cwd: string, env?: Env) => Promise<string>;
type Env = Record<string, string | undefined>;

/**
 * The variables of a git run in `cwd`, with those that keep it from running programs that the
 * repository names, or one of `others`.
 */
export async function withoutRepositoryPrograms(
  cwd: string,
  env: Env,
  git: ReadGit,
  {
    withHooks = false,
    storesFiles,
    others = [],
  }: { withHooks?: boolean; storesFiles?: boolean; others?: readonly string[] },
): Promise<Env> {
  const places = await findPlaces(cwd);
  const [override, ofInner] = await Promise.all([
    readOverride(cwd, places, git),
    readInnerSettings(cwd, places, git, withHooks, others),
  ]);
  const ofThis = [...override.settings, ...disableHooks(override, withHooks), ...override.signing];
  const settings = keepContents(cwd, [...inEveryRun, ...ofThis, ...ofInner], storesFiles);
  settings.push(["core.excludesFile", await writeIgnoreRules(cwd, override.ignoreFile, env)]);
  if (!withHooks) settings.push(["core.hooksPath", await writeOwnHooks()]);
  // The hooks of an app that runs in a container would run outside it.
  else if (appsAreIsolated())
    settings.push(["core.hooksPath", override.userHooks ?? (await writeOwnHooks())]);
  if (await hasLostModes(places)) settings.push(["core.fileMode", "false"]);

  const first = Number(env.GIT_CONFIG_COUNT ?? 0);
  const variables = settings.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${first + index}`, key],
    [`GIT_CONFIG_VALUE_${first + index}`, value],
  ]);
  return {
    ...env,
    ...(override.hasOwnWorkTree && { GIT_WORK_TREE: cwd }),
    GIT_CONFIG_COUNT: String(first + settings.length),
    ...Object.fromEntries(variables),
  };
}

/**
 * On the way over a USB stick or a network drive, each file becomes executable, and git would call them all
 * changed. It writes its own description once, and never as a program.
 */
async function hasLostModes([place]: string[]): Promise<boolean> {
  const description = place ? await findStats(join(place, "description")) : null;
  return description !== null && (description.mode & 0o100) !== 0;
}

const disableHooks = ({ hooks }: Override, withHooks: boolean): Setting[] =>
  hooks
    .filter(({ isOfRepository }) => !withHooks || (isOfRepository && appsAreIsolated()))
    .map(({ name }) => [`${name}.enabled`, "false"]);

/**
 * The folders that hold a repository's settings, the one with its index first. Empty where a checkout
 * could replace them: git writes no file below a `.git`.
 */
async function findPlaces(cwd: string): Promise<string[]> {
  const git = join(cwd, ".git");
  const [folder, elsewhere] = await Promise.all([git, join(git, "commondir")].map(findStats));
  if (!folder?.isFile() && !elsewhere) return [git];
  // What is wrong with it, `assertOwnRepository` tells.
  const found = await findRepository(cwd).catch(() => null);
  const places = [found?.repository ?? "", found?.shared ?? []].flat();
  return places.every((place) => place.split(sep).includes(".git")) ? places : [];
}

async function readOverride(
  cwd: string,
  places: string[],
  git: ReadGit,
  env?: Env,
): Promise<Override> {
  const stamp = await stampOf(cwd, places);
  const former = known.get(cwd);
  const isKnown = stamp !== "" && former?.stamp === stamp;
  // Later, an app that runs on this machine needs no link to write elsewhere.
  if (!isKnown || appsAreIsolated())
    await assertOwnRepository(
      cwd,
      (file, key) => git(["config", "--file", file, key], cwd),
      appsAreIsolated(),
    );
  if (isKnown) return former;
  const entries = parseConfig(await git(["config", "--list", "--show-scope", "-z"], cwd, env));
  const named = entries.filter(({ isOfRepository, key }) => isOfRepository && namesFile.test(key));
  for (const entry of named)
    entry.isEndless =
      !isPlainPath.test(entry.value) ||
      (await isEndless(resolve(cwd, entry.value.replace(/^~(?=\/)/, homedir()))));
  const override = findOverride(entries);
  const include = entries.find(
    ({ isOfRepository, key }) => isOfRepository && /^include(if)?\./.test(key),
  );
  if (include && appsAreIsolated()) throw includeError(join(cwd, ".git/config"), include.value);
  // Such a file may change without the configuration.
  if (include || named.length > 0) known.delete(cwd);
  else known.set(cwd, { ...override, stamp });
  return override;
}

const appsAreIsolated = () => (readSettings().runtimeMode2 ?? "host") !== "host";

/**
 * A merge may replace the included file and then start git again, which would run what the new one
 * names. An app that runs on this machine may do that anyway, by its hooks.
 */
const includeError = (config: string, included: string) =>
  preconditionError(
    `${config} includes another file, ${included}. That could name programs to run on this machine, where the app itself may not run. Please remove the include.`,
  );

/**
 * Settings against the programs of the repositories inside of this one: git starts itself there to
 * see what has changed, and hands on our variables.
 */
async function readInnerSettings(
  cwd: string,
  places: string[],
  git: ReadGit,
  withHooks: boolean,
  others: readonly string[] = [],
): Promise<Setting[]> {
  const folders = new Set([...(await listInnerRepositories(cwd, places, git)), ...others]);
  const settings = await Promise.all(
    Array.from(folders, async (folder) => {
      const innerPlaces = await findPlaces(folder);
      // Named, since git does not look for the configuration of a folder that somebody else owns.
      const env = { GIT_DIR: join(folder, ".git") };
      const override = await readOverride(folder, innerPlaces, git, env);
      // No variable can tell git otherwise there alone.
      if (override.hasOwnWorkTree && innerPlaces[0] === env.GIT_DIR && others.includes(folder))
        throw preconditionError(`The repository in ${folder} has its files elsewhere.`);
      const ofInner = await readInnerSettings(folder, innerPlaces, git, withHooks);
      return [...override.settings, ...disableHooks(override, withHooks), ...ofInner];
    }),
  );
  return settings.flat();
}

/** What the index lists, as long as that stays the same. */
const listed = new Map<string, { stamp: string; folders: string[] }>();

async function listInnerRepositories(
  cwd: string,
  [place]: string[],
  git: ReadGit,
): Promise<string[]> {
  // The command itself may use a temporary index, which says nothing about the next command. And git lists nothing
  // in a folder of another owner, which the user may allow later, unless the repository is named.
  const env = { GIT_INDEX_FILE: undefined, GIT_DIR: join(cwd, ".git") };
  const stamp = place ? stampOfStats([await findStats(join(place, "index"))]) : "";
  let list = listed.get(cwd);
  if (!stamp || list?.stamp !== stamp) {
    const listing =
      !place || (await mayHoldRepositories(place))
        ? await git(["-c", "core.fsmonitor=false", "ls-files", "--stage", "-z"], cwd, env)
        : "";
    list = { stamp, folders: findSubmodules(listing).map((folder) => join(cwd, folder)) };
    listed.set(cwd, list);
  }
  const stats = await Promise.all(list.folders.map((folder) => findStats(join(folder, ".git"))));
  return list.folders.filter((_, index) => stats[index]);
}

/** In what `git ls-files --stage -z` has listed. */
export const findSubmodules = (listing: string): string[] =>
  Array.from(listing.matchAll(/(?:^|\0)160000 \w+ \d\t([^\0]+)/g), ([, folder = ""]) => folder);

/** From its one rare byte: an index is full of zeros, with which a search for all four takes long. */
function holdsSubmoduleMode(bytes: Buffer): boolean {
  for (let at = bytes.indexOf(0xe0); at >= 0; at = bytes.indexOf(0xe0, at + 1))
    if ([at - 2, at - 1, at + 1].every((place) => bytes[place] === 0)) return true;
  return false;
}

/** Whether the index has an entry of their mode, or goes on in another file. */
export async function mayHoldRepositories(place: string): Promise<boolean> {
  try {
    const bytes = await readProjectFile(place, "index", { maxBytes: largeFileLimit });
    // The name of a file may also hold the word, and rarely ends with it.
    return bytes !== null && (holdsSubmoduleMode(bytes) || bytes.includes("link\0"));
  } catch {
    return true;
  }
}

/** Empty for a repository without known places. */
async function stampOf(cwd: string, places: string[]): Promise<string> {
  if (places.length === 0) return "";
  // Not the times of `.git` itself: each git command that writes changes them.
  const configurations = [
    ...places.flatMap((place) => [join(place, "config"), join(place, "config.worktree")]),
    join(cwd, "config"),
    join(homedir(), ".gitconfig"),
    join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "git", "config"),
  ];
  return [...places, stampOfStats(await Promise.all(configurations.map(findStats)))].join(" ");
}

const findStats = (path: string) => stat(path).catch(() => null);

const stampOfStats = (stats: (Stats | null)[]) =>
  stats.map((found) => found && [found.ino, found.size, found.ctimeMs].join()).join(" ");

interface Entry {
  isOfRepository: boolean;
  key: string;
  value: string;
  isEndless?: boolean;
}

function parseConfig(listing: string): Entry[] {
  const fields = listing.split("\0");
  const entries: Entry[] = [];
  for (let index = 0; index + 1 < fields.length; index += 2) {
    const [key = "", ...lines] = (fields[index + 1] ?? "").split("\n");
    const isOfRepository = /^(local|worktree)$/.test(fields[index] ?? "");
    entries.push({ isOfRepository, key, value: lines.join("\n") });
  }
  return entries;
}

function findOverride(entries: Entry[]): Override {
  const ownValues = (wanted: string) =>
    entries.filter(({ isOfRepository, key }) => !isOfRepository && key === wanted);
  const settings = entries.flatMap(
    ({ isOfRepository, key, value, isEndless: endless }): Setting[] => {
      if (endless)
        return [[key, devNull], ...ownValues(key).map((own): Setting => [key, own.value])];
      const neutral = isOfRepository && neutralValues.find(([pattern]) => pattern.test(key));
      if (!neutral || knownProgram.test(value)) return [];
      if (neutral[2]) return [[neutral[2], neutral[1]]];
      return [[key, neutral[1]], ...ownValues(key).map((own): Setting => [key, own.value])];
    },
  );
  return {
    settings,
    hooks: entries.flatMap(({ isOfRepository, key }) => {
      const name = /^(hook\..+)\.command$/.exec(key)?.[1];
      return name ? [{ name, isOfRepository }] : [];
    }),
    hasOwnWorkTree: entries.some((entry) => entry.isOfRepository && entry.key === "core.worktree"),
    signing: nameSigner(entries),
    userHooks: ownValues("core.hookspath").at(-1)?.value,
    ignoreFile: entries.findLast(({ key }) => key === "core.excludesfile")?.value,
  };
}

/** Our commits carry a name of their own, and git would look for a key of that name, not of the user's. */
function nameSigner(entries: Entry[]): Setting[] {
  const last = (wanted: string) => entries.findLast(({ key }) => key === wanted)?.value;
  if (last("user.signingkey") ?? last("gpg.ssh.defaultkeycommand")) return [];
  const email = last("user.email");
  if (!email || last("gpg.format") === "ssh") return [["commit.gpgSign", "false"]];
  return [["user.signingKey", `${last("user.name") ?? ""} <${email}>`.trim()]];
}
