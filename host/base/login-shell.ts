import { userInfo } from "node:os";
import { stripVTControlCharacters } from "node:util";
import { killProcessTree, startProcess } from "./processes.ts";
import { adoptSearchPath, searchPathEntries, withSearchPath } from "./search-path.ts";
import { userEnvironment } from "./user-environment.ts";

const marker = "_SHELL_ENV_DELIMITER_";

/** A profile may wait for input, or hang on a network drive. */
const timeLimitMs = 10_000;

/** These describe the one shell that was asked, not the user's environment. */
const ofThatShell = /^(_|PWD|OLDPWD|SHLVL|DISABLE_AUTO_UPDATE)$/;

/** What the user's profile exports; without a usable shell, the environment that we were given. */
export async function readLoginShellEnv(
  shell: string = defaultShell(),
  timeoutMs = timeLimitMs,
): Promise<NodeJS.ProcessEnv> {
  if (process.platform === "win32") return userEnvironment();
  const listing = await listVariables(shell, timeoutMs);
  if (listing === null) return userEnvironment();
  const variables = stripVTControlCharacters(listing).matchAll(/^([^=\s]+)=(.*)$/gm);
  return Object.fromEntries(
    Array.from(variables, ([, name = "", value]) => [name, value] as const).filter(
      // Lines of a value that has several would come out as variables of their own.
      ([name]) => !ofThatShell.test(name) && !name.startsWith("BASH_FUNC_"),
    ),
  );
}

function defaultShell(): string {
  try {
    return process.env.SHELL || userInfo().shell || "/bin/sh";
  } catch {
    // A user that the system's list does not know, as in some containers.
    return "/bin/sh";
  }
}

function listVariables(shell: string, timeoutMs: number): Promise<string | null> {
  return new Promise((resolve) => {
    const script = `echo -n "${marker}"; env; echo -n "${marker}"; exit`;
    const child = startProcess(shell, ["-ilc", script], {
      env: { ...userEnvironment(), DISABLE_AUTO_UPDATE: "true" },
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

/** Gives the host the search path of the login shell: started from the desktop, it has a bare one. */
export async function fixProcessPath(): Promise<void> {
  if (process.platform === "win32") return;
  const current = searchPathEntries(userEnvironment());
  const reading = readLoginShellEnv();
  firstReading ??= reading;
  const login = searchPathEntries(await reading);
  const entries =
    login.length > 0
      ? login
      : ["./node_modules/.bin", "/.nodebrew/current/bin", "/usr/local/bin", ...current];
  sessionFolders ??= current.filter((entry) => !entries.includes(entry));
  adoptSearchPath(withSearchPath({}, [...new Set([...sessionFolders, ...entries])]));
}
