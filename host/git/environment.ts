import { realpathSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { getUserDataPath, isInsideAppsFolder } from "#host/core/folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { pathEnvKey } from "#host/base/search-path.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import type { GitInstallation } from "./installation.ts";
import { createLibcurlShim } from "./libcurl-shim.ts";

const log = createLogger("git_utils");

type Env = Record<string, string | undefined>;

const inEveryRun = {
  // Nobody sits at a terminal to close an editor.
  GIT_EDITOR: ":",
  // Failures are recognised by git's English words.
  LANGUAGE: "C",
  // Into a pipe, git would write each commit of a log by itself; we read the output as a whole.
  GIT_FLUSH: "0",
  // Git frees much memory after each file that it adds. On Linux the system would take that back at once,
  // and clear it for the next file, which takes longer than all the rest.
  MALLOC_TRIM_THRESHOLD_: String(64 * 1024 * 1024),
};

/** A git hook that starts the application says by these where its own repository is. */
const ofAnotherRepository = {
  GIT_DIR: undefined,
  GIT_WORK_TREE: undefined,
  GIT_INDEX_FILE: undefined,
};

let libcurlShim: string | null | undefined;

/** The variables of a run in `cwd`: the user's, the caller's over them, and what every run needs. */
export function gitEnvironment(
  installation: GitInstallation,
  cwd: string,
  callerEnv: Env = {},
): Env {
  const env: Env = {
    ...userEnvironment(),
    ...ofAnotherRepository,
    // Else a reset in an app without a repository would reset the one that its folder is in.
    GIT_CEILING_DIRECTORIES: dirname(realPlace(cwd)),
    // A hook may find our pnpm before the user's: it would fetch the pinned one, or install all packages anew.
    pnpm_config_pm_on_fail: "ignore",
    NPM_CONFIG_MANAGE_PACKAGE_MANAGER_VERSIONS: "false",
    pnpm_config_verify_deps_before_run: "false",
    ...callerEnv,
    ...installation.env,
    ...inEveryRun,
  };
  // A network drive, or the disk of a former computer, may give the apps another owner. Git then shows no versions,
  // and before 2.46 it does not know the pattern for all apps in the user's settings.
  if (isInsideAppsFolder(cwd)) {
    const count = Number(env.GIT_CONFIG_COUNT ?? 0);
    env[`GIT_CONFIG_KEY_${count}`] = "safe.directory";
    env[`GIT_CONFIG_VALUE_${count}`] = "*";
    env.GIT_CONFIG_COUNT = String(count + 1);
  }
  if (process.platform === "win32") {
    const path = pathEnvKey(env);
    env[path] = withoutLinuxFolders(env[path] ?? "");
  }
  if (process.platform === "linux" && installation.isShipped) {
    if (libcurlShim === undefined) libcurlShim = createLibcurlShim(getUserDataPath());
    if (libcurlShim !== null) {
      env.LD_LIBRARY_PATH = [libcurlShim, env.LD_LIBRARY_PATH].filter(Boolean).join(":");
    }
  }
  return env;
}

export function realPlace(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    return resolve(folder);
  }
}

/** Programs of the Linux subsystem on the search path of Windows are none that git can start. */
export function withoutLinuxFolders(path: string): string {
  const isForeign = (entry: string) =>
    /\\wsl\$\\|\\wsl\.localhost\\|windowsapps/i.test(entry) ||
    /^\/(mnt|usr|bin|home)\//i.test(entry);
  const [foreign = [], own = []] = [true, false].map((wanted) =>
    path.split(";").filter((entry) => isForeign(entry) === wanted),
  );
  for (const entry of foreign) log.debug(`Filtering WSL-related PATH entry: ${entry}`);
  return own.join(";");
}
