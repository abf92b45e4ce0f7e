import { userInfo } from "node:os";
import { stripVTControlCharacters } from "node:util";
import { killProcessTree, startProcess } from "./processes.ts";
import { searchPathEntries, withSearchPath } from "./search-path.ts";
import { userEnvironment } from "./user-environment.ts";

const marker = "_SHELL_ENV_DELIMITER_";

/** A profile may wait for input, or hang on a network drive. */
const timeLimitMs = 10_000;

/** Variables that describe the one shell that was asked, not the user's environment. */
const ofThatShell = /^(_|PWD|OLDPWD|SHLVL|DISABLE_AUTO_UPDATE)$/;

/** What the user's profile exports; without a usable shell, the environment that we were given. */
export async function readLoginShellEnv({
  shell = defaultShell(),
  env = userEnvironment(),
  timeoutMs = timeLimitMs,
} = {}): Promise<NodeJS.ProcessEnv> {
  const listing = process.platform === "win32" ? null : await listVariables(shell, env, timeoutMs);
  if (listing === null) return env;
  const variables = stripVTControlCharacters(listing).matchAll(/^([^=\s]+)=(.*)$/gm);
  const loginEnv: NodeJS.ProcessEnv = {};
  for (const [, name = "", firstLine] of variables) {
    // The listing shows only the first line of a value with several, such as a key or a function.
    if (env[name]?.includes("\n")) loginEnv[name] = env[name];
    else if (!ofThatShell.test(name) && !name.startsWith("BASH_FUNC_")) loginEnv[name] = firstLine;
  }
  return loginEnv;
}

function defaultShell(): string {
  try {
    return process.env.SHELL || userInfo().shell || "/bin/sh";
  } catch {
    // A user that the system's list does not know, as in some containers.
    return "/bin/sh";
  }
}

function listVariables(shell: string, env: NodeJS.ProcessEnv, timeoutMs: number) {
  return new Promise<string | null>((resolve) => {
    const script = `echo -n "${marker}"; env; echo -n "${marker}"; exit`;
    const child = startProcess(shell, ["-ilc", script], {
      env: { ...env, DISABLE_AUTO_UPDATE: "true" },
      stdio: ["ignore", "pipe", "ignore"],
    });
    const finish = (listing: string | null) => {
      clearTimeout(timer);
      // An agent that the profile has started may hold the pipe open.
      child.stdout?.destroy();
      resolve(listing);
    };
    const timer = setTimeout(() => {
      void killProcessTree(child, "SIGKILL");
      finish(null);
    }, timeoutMs);
    let output = "";
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      output += text;
      const [, listing = null, rest] = output.split(marker);
      if (rest !== undefined) finish(listing);
    });
    child.on("error", () => finish(null)).on("close", () => finish(null));
  });
}

let firstReading: Promise<NodeJS.ProcessEnv> | undefined;

/** A variable that the user's profile exports, which is read once; else the host's own. */
export async function getShellEnvVar(name: string): Promise<string | undefined> {
  firstReading ??= readLoginShellEnv();
  return (await firstReading)[name] ?? process.env[name];
}

/** Folders that the user had added for this start alone, for example with a version manager. */
let sessionFolders: string[] | undefined;

/**
 * The search path of the user's login shell: started from the desktop, the host has a bare one.
 * `inherited` is the one that the host was started with.
 */
export async function readUserSearchPath(inherited: string[]): Promise<string[]> {
  const reading = readLoginShellEnv({ env: withSearchPath(userEnvironment(), inherited) });
  firstReading ??= reading;
  const login = searchPathEntries(await reading);
  const entries = login.length > 0 ? login : ["/usr/local/bin", ...inherited];
  sessionFolders ??= inherited.filter((entry) => !entries.includes(entry));
  return [...new Set([...sessionFolders, ...entries])];
}
