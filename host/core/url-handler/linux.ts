import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { isSea } from "node:sea";
import { errorMessage } from "#bridge/shared/errors.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { applicationIcon } from "../project-files.ts";
import { type RunProgram, runProgram } from "#host/base/run-program.ts";
import { windowClass } from "#host/desktop/browser/browser-process.ts";
import { linkSchemes } from "./schemes.ts";

const log = createLogger("linux_protocol");

const entryName = "morvint-studio-url-handler.desktop";
const olderEntryName = "velkrinStudio-url-handler.desktop";
const mimeTypes = linkSchemes.map((scheme) => `x-scheme-handler/${scheme}`);
const toolTimeoutMs = 5_000;

/** How this application was started. */
export interface Launch {
  /** One executable file holds the whole application. */
  isPackaged: boolean;
  execPath: string;
  argv: string[];
  env: NodeJS.ProcessEnv;
}

export const thisLaunch: Launch = {
  isPackaged: isSea(),
  execPath: process.execPath,
  argv: process.argv,
  env: process.env,
};

/**
 * Makes this installation the one that opens the application's links on a Linux desktop. Never
 * fails; `developmentUserData` is what a development run started by a link gets as its data folder.
 */
export async function registerLinuxProtocolHandler(
  developmentUserData?: string,
  {
    platform = process.platform,
    mode = buildMode(),
    launch = thisLaunch,
    run = runProgram,
  }: {
    platform?: NodeJS.Platform;
    mode?: ReturnType<typeof buildMode>;
    launch?: Launch;
    run?: RunProgram;
  } = {},
): Promise<void> {
  if (platform !== "linux" || mode === "test") return;
  try {
    const dataHome = launch.env.XDG_DATA_HOME || join(homedir(), ".local", "share");
    const folder = join(dataHome, "applications");
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, entryName), desktopEntry(launch, developmentUserData));
    removeOlderEntry(join(folder, olderEntryName));
    await announceEntry(folder, run);
  } catch (error) {
    log.warn("Failed to register protocol handler:", error);
  }
}

function removeOlderEntry(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // An old entry only competes with the new one, which is the default from now on.
  }
}

async function announceEntry(folder: string, run: RunProgram): Promise<void> {
  const runTool = async (program: string, args: string[]) => {
    const { code, timedOut } = await run(program, args, { timeoutMs: toolTimeoutMs });
    if (code !== 0) throw new Error(timedOut ? "It did not end in time." : `Exit code ${code}`);
  };
  await runTool("update-desktop-database", [folder]).catch((error: unknown) => {
    // Desktops without this program read the entries themselves.
    const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
    log[isMissing ? "info" : "warn"]("update-desktop-database failed:", errorMessage(error));
  });
  let registered = 0;
  for (const type of mimeTypes) {
    try {
      await runTool("xdg-mime", ["default", entryName, type]);
      registered++;
    } catch (error) {
      log.warn(`Failed to register ${type}:`, error);
    }
  }
  if (registered > 0)
    log.info(
      `Registered ${registered} of ${mimeTypes.length} link types in ${join(folder, entryName)}`,
    );
}

function desktopEntry(launch: Launch, developmentUserData: string | undefined): string {
  const { exec, tryExec } = desktopEntryCommand(launch, developmentUserData);
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    "Name=Morvint Studio",
    `Exec=${exec}`,
    `TryExec=${tryExec}`,
    `MimeType=${mimeTypes.map((type) => `${type};`).join("")}`,
    `Icon=${applicationIcon}`,
    // The browser gives a window only a 16 px icon; by its class, a dock finds the large one.
    `StartupWMClass=${windowClass}`,
    "NoDisplay=true",
    "Terminal=false",
  ];
  return `${lines.join("\n")}\n`;
}

/** The command that opens a link, and the program that must exist for it. */
export function desktopEntryCommand(
  { isPackaged, execPath, argv, env }: Launch,
  developmentUserData?: string,
): { exec: string; tryExec: string } {
  const program = (isPackaged && env.APPIMAGE) || execPath;
  const script = isPackaged ? undefined : argv[1];
  const command = script ? [program, resolve(script)] : [program];
  const variables: string[] = [];
  if (script && env.NODE_ENV === "development") {
    variables.push("NODE_ENV=development");
    if (developmentUserData)
      variables.push(`VELKRIN_STUDIO_DEV_USER_DATA_DIR=${developmentUserData}`);
  }
  // GNOME looks for the first program before it reads "%%" as a percent sign.
  const start = variables.length > 0 || program.includes("%") ? ["env"] : [];
  const words = [...start, ...variables, ...command].map(quoteDesktopExecArg);
  return { exec: [...words, "%u"].join(" "), tryExec: program };
}

/**
 * A percent sign would begin a code such as %u; browsers leave "%20" in the names of folders. On small
 * desktops, `xdg-open` takes quotes for a part of the name, so only what needs them has some.
 */
function quoteDesktopExecArg(argument: string): string {
  if (/^[\w./:=@+,-]+$/.test(argument)) return argument;
  return `"${argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`;
}
