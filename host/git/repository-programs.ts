import { stat } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { readSettings } from "#host/core/settings/index.ts";

type Setting = readonly [key: string, value: string];

/**
 * A folder that comes from elsewhere brings its own `.git/config`, which can name programs for git
 * to run, or send a token astray. For these settings the repository's word does not count, only the
 * user's own; without one, this value holds.
 */
const neutralValues: [key: RegExp, value: string][] = [
  [/^filter\..*\.(clean|smudge|process)$/, ""],
  [/^diff\..*\.textconv$/, "cat"],
  [/^diff\.(.*\.command|external)$/, "true"],
  [/^merge\..*\.driver$/, "git merge-file --marker-size=%L %A %O %B"],
  [/^core\.sshcommand$/, "ssh"],
  [/^core\.(alternaterefscommand|askpass|gitproxy)$/, ""],
  [/^(credential\.(.*\.)?helper|gpg\.ssh\.defaultkeycommand|sequence\.editor)$/, ""],
  [/^gpg\.(.*\.)?program$/, "gpg"],
  [/^lfs\.(customtransfer|extension)\..*\.(clean|path|smudge)$/, "false"],
  [/^(gc\.recentobjectshook|lfs\.(.*\.)?standalonetransferagent)$/, ""],
  [/^remote\..*\.(receivepack|uploadpack|vcs)$/, ""],
  [/^submodule\..*\.update$/, "checkout"],
  [/^trailer\..*\.(cmd|command)$/, ""],
  [/^http\.(.*\.)?sslverify$/, "true"],
  [/^http\.(.*\.)?proxy$/, ""],
];

/** They do only what their names say; without the second, secrets would be committed in the clear. */
const knownProgram = /^"?(\/(usr|opt)\/([\w-]+\/)+)?git-(lfs|crypt)"? [\w %=-]+$/;

const inEveryRun: Setting[] = [
  ["core.fsmonitor", "false"],
  ["protocol.ext.allow", "never"],
];

interface Override {
  settings: Setting[];
  /** The repository wants its files to be elsewhere, where a reset would overwrite any. */
  hasOwnWorkTree: boolean;
  userHooks: string | undefined;
}

/** By folder, as long as its configuration stays the same. */
const known = new Map<string, Override & { stamp: string }>();

/**
 * The variables of a git run in `cwd`, with those that keep it from running programs that the
 * repository names. `listConfig` returns the output of `git config --list --show-scope -z` there.
 */
export async function withoutRepositoryPrograms(
  cwd: string,
  env: Record<string, string | undefined>,
  listConfig: () => Promise<string>,
): Promise<Record<string, string | undefined>> {
  const stamp = await stampOf(cwd);
  let override = known.get(cwd);
  if (!stamp || override?.stamp !== stamp) {
    override = { ...findOverride(parseConfig(await listConfig())), stamp };
    known.set(cwd, override);
  }
  const settings = [...inEveryRun, ...override.settings];
  // The hooks of an app that runs in a container would run outside it.
  if ((readSettings().runtimeMode2 ?? "host") !== "host")
    settings.push(["core.hooksPath", override.userHooks ?? devNull]);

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

/** Empty for a repository that is configured elsewhere. */
async function stampOf(cwd: string): Promise<string> {
  const names = [".git", ".git/config", ".git/config.worktree", "config"];
  const stats = await Promise.all(names.map((name) => stat(join(cwd, name)).catch(() => null)));
  if (stats[0]?.isFile()) return "";
  return stats.map((found) => found && [found.ino, found.size, found.ctimeMs].join()).join(" ");
}

interface Entry {
  isOfRepository: boolean;
  key: string;
  value: string;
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
  const settings = entries.flatMap(({ isOfRepository, key, value }): Setting[] => {
    const neutral = isOfRepository && neutralValues.find(([pattern]) => pattern.test(key));
    if (!neutral || knownProgram.test(value)) return [];
    return [[key, neutral[1]], ...ownValues(key).map((own): Setting => [key, own.value])];
  });
  return {
    settings,
    hasOwnWorkTree: entries.some((entry) => entry.isOfRepository && entry.key === "core.worktree"),
    userHooks: ownValues("core.hookspath").at(-1)?.value,
  };
}
