import { lstatSync } from "node:fs";
import { win32 } from "node:path";
import { pathEnvKey } from "./search-path.ts";
import { windowsSystemProgram } from "./windows-programs.ts";

/** What the system's own functions take to start a program. */
export interface StartCommand {
  command: string;
  args: readonly string[];
  /** The arguments are quoted already, and Node leaves them as they are. */
  windowsVerbatimArguments: boolean;
}

interface Place {
  env: NodeJS.ProcessEnv;
  cwd?: string | undefined;
  platform?: NodeJS.Platform;
  isFile?(path: string): boolean;
}

/**
 * Only Windows needs anything changed. There, a name stands for a file with one of several endings,
 * which a terminal finds by itself; and what is a script, such as npm, runs in the interpreter.
 */
export function resolveStartCommand(
  command: string,
  args: readonly string[],
  { env, cwd = ".", platform = process.platform, isFile = isExistingFile }: Place,
): StartCommand {
  const asGiven = { args, windowsVerbatimArguments: false };
  if (platform !== "win32") return { command, ...asGiven };
  // Under its bare name, the system would look for one that is missing in the project, too.
  const elsewhere = /[\\/]/.test(command) ? command : windowsSystemProgram(command, env);
  const found = programFiles(command, env, cwd).find(isFile) ?? elsewhere;
  if (!/\.(cmd|bat)$/i.test(found)) return { command: found, ...asGiven };
  const line = [found, ...args].map(quoteForCmd).join(" ");
  return {
    command: process.env.ComSpec ?? windowsSystemProgram("cmd.exe"),
    args: ["/d", "/s", "/c", `"${line}"`],
    windowsVerbatimArguments: true,
  };
}

/** Every file that the name may stand for, in the order in which a terminal looks for them. */
function programFiles(command: string, env: NodeJS.ProcessEnv, cwd: string): string[] {
  const endings = (process.env.PATHEXT ?? ".COM;.EXE;.BAT;.CMD").split(";");
  const hasEnding = endings.some((ending) => command.toLowerCase().endsWith(ending.toLowerCase()));
  const names = [...(hasEnding ? [command] : []), ...endings.map((ending) => command + ending)];
  // A terminal looks into the current folder as well; that is an app's, which may plant anything.
  const folders = /[\\/]/.test(command)
    ? [cwd]
    : (env[pathEnvKey(env)] ?? "").split(";").map((entry) => entry.replaceAll('"', ""));
  return folders
    .filter((folder) => folder !== "")
    .flatMap((folder) => names.map((name) => win32.resolve(folder, name)));
}

function isExistingFile(path: string): boolean {
  try {
    // Programs of the store are links that only the system can follow.
    return !lstatSync(path).isDirectory();
  } catch {
    return false;
  }
}

function quoteForCmd(piece: string): string {
  if (/[%\r\n]/.test(piece))
    throw new Error(
      `Cannot pass argument through cmd.exe: '%' and newlines are not escapable in a command string. Received: ${JSON.stringify(piece)}`,
    );
  if (/^[^\s"&|<>^!()]+$/.test(piece)) return piece;
  // The program reads a backslash before a quotation mark as its escape.
  return `"${piece.replace(/(\\*)("|$)/g, (_match, slashes: string, quote: string) => slashes + slashes + quote + quote)}"`;
}
