import { existsSync } from "node:fs";
import { readLoginShellEnv } from "#host/base/login-shell.ts";
import { appendPathEntry } from "#host/base/search-path.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { searchPathReady } from "../node/search-path.ts";
import { managedPnpmBinDir } from "../processes/managed-tools.ts";

export const terminalType = "xterm-256color";

export interface TerminalShell {
  shell: string;
  args: string[];
  env: NodeJS.ProcessEnv;
}

/** The user's login shell, with the environment that their profile sets now. */
export async function findTerminalShell(): Promise<TerminalShell> {
  await searchPathReady();
  const [own, login] = [userEnvironment(), await readLoginShellEnv()];
  const env: NodeJS.ProcessEnv = {
    // What the user types here is the user's own pnpm, if there is one.
    ...appendPathEntry({ ...own, ...login }, managedPnpmBinDir()),
    TERM: terminalType,
    COLORTERM: "truecolor",
  };
  // Programs that the Dock starts have no locale, and a shell without one drops each "ä" that is typed.
  const hasLocale = env.LC_ALL || env.LC_CTYPE || env.LANG;
  if (process.platform === "darwin" && !hasLocale) env.LC_CTYPE = "UTF-8";
  if (process.platform === "win32")
    return { shell: process.env.COMSPEC || "cmd.exe", args: [], env };
  const shell = own.SHELL || login.SHELL || (existsSync("/bin/zsh") ? "/bin/zsh" : "/bin/bash");
  return { shell, args: ["-l"], env };
}
