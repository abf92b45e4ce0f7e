/*
 * Turns one request for a file or folder into the dialog of the current platform and brings the
 * answer back as a list of paths, or null on a cancel. `chooseFile` settles the starting folder
 * and picks the way: a script run by osascript or PowerShell, or on other systems the desktop's
 * portal over the session bus, with zenity when that fails. The program-based ways share
 * `chosenPath` for reading the output, while the portal answers with a signal carrying URIs.
 */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { fileURLToPath } from "node:url";
import { errorMessage, ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { ProgramResult, RunProgram } from "#host/base/run-program.ts";
import { powerShellDialog, powerShellProgram } from "#host/base/windows-programs.ts";
import { type BusValue, SessionBus } from "./session-bus.ts";
import { type System, thisSystem } from "./system.ts";
import type { Dialogs } from "./types.ts";

/**
 * Here `startIn` is required, as `chooseFile` has filled it in before any platform's function
 * runs.
 */
type Options = Parameters<Dialogs["open"]>[1] & { startIn: string };

const log = createLogger("file-dialogs");

/** Lets the user choose a file or a folder in the platform's own dialog; null when they don't. */
export async function chooseFile(
  wish: Parameters<Dialogs["open"]>[1],
  { platform, env, run }: System = thisSystem,
): Promise<string[] | null> {
  // The folder may have been deleted since it was remembered or may not be given at all; both
  // cases begin in the home folder.
  const startIn = wish.startIn && existsSync(wish.startIn) ? wish.startIn : homedir();
  const options = { ...wish, startIn };
  if (platform === "darwin") return chooseOnMac(options, run);
  if (platform === "win32") return chooseOnWindows(options, run);
  // Having no session bus is no error here: null skips the portal and leads to zenity.
  const bus = await SessionBus.connect(env).catch(() => null);
  try {
    // The `await` matters: without it the `finally` would close the bus while the dialog is still
    // open, and a failure would get past the `catch`.
    if (bus) return await chooseInPortal(options, bus);
  } catch (error) {
    log.info("No file dialog of the desktop, taking zenity:", errorMessage(error));
  } finally {
    bus?.close();
  }
  return chooseInZenity(options, run);
}

/** The dialog of the user's own desktop. */
async function chooseInPortal(options: Options, bus: SessionBus): Promise<string[] | null> {
  // The answer is a signal on a path that follows from our name and token, and may come at once.
  const token = "morvint";
  // A bus name such as ":1.42" becomes "1_42", the form it has in the request's path.
  const sender = bus.name.slice(1).replaceAll(".", "_");
  const answer = Promise.withResolvers<BusValue[]>();
  await bus.listen(
    {
      path: `/org/freedesktop/portal/desktop/request/${sender}/${token}`,
      interface: "org.freedesktop.portal.Request",
      member: "Response",
    },
    answer.resolve,
  );
  // Each entry pairs a name with a variant, given as its signature and value. The folder travels
  // as bytes ("ay") with a closing zero byte, since a path need not be valid text.
  const settings: BusValue = [
    ["handle_token", ["s", token]],
    ["directory", ["b", options.folders]],
    ["current_folder", ["ay", Buffer.from(`${options.startIn}\0`)]],
  ];
  await bus.call({
    destination: "org.freedesktop.portal.Desktop",
    path: "/org/freedesktop/portal/desktop",
    interface: "org.freedesktop.portal.FileChooser",
    member: "OpenFile",
    signature: "ssa{sv}",
    body: ["", options.title, settings],
  });
  // Waits as long as the user takes. Response 1 is the user's cancel; any other response without
  // `uris` throws, which makes `chooseFile` try zenity.
  const [response, results] = await answer.promise;
  if (response === 1) return null;
  // A decoded variant holds its type and then a list with its one value, hence `uris[1][1][0]` for
  // the list of URIs.
  const uris = (results as [string, [unknown, [string[]]]][]).find(([name]) => name === "uris");
  if (!uris) throw new Error(`The dialog ended with response ${String(response)}.`);
  const paths = uris[1][1][0].map((uri) => fileURLToPath(uri));
  return paths.length > 0 ? paths : null;
}

async function chooseInZenity(options: Options, run: RunProgram): Promise<string[] | null> {
  const kind = options.folders ? ["--directory"] : [];
  const start = `--filename=${options.startIn}/`;
  const args = ["--file-selection", ...kind, `--title=${options.title}`, start];
  // Only a `run` that rejects gets here, as when zenity isn't installed. A dialog that ends with a
  // non-zero code still gives a result.
  const result = await run("zenity", args).catch((error: unknown) => {
    throw new VelkrinStudioError(
      "No program can show a file dialog here. Install zenity and try again.",
      ErrorKind.Precondition,
      { cause: error },
    );
  });
  // Code 1 is zenity's cancel and must be caught first, because `chosenPath` throws on every code
  // but 0.
  return result.code === 1 ? null : chosenPath(result);
}

async function chooseOnMac(options: Options, run: RunProgram): Promise<string[] | null> {
  // The prompt and the folder arrive as arguments, so quotes in them can't change the script.
  // Error -128 is AppleScript's cancel; the empty string returned for it becomes null in
  // `chosenPath`.
  const script = `on run argv
  try
    return POSIX path of (choose ${options.folders ? "folder" : "file"} with prompt (item 1 of argv) ¬
      default location (POSIX file (item 2 of argv)))
  on error number -128
    return ""
  end try
end run`;
  const args = [options.message ?? options.title, options.startIn];
  return chosenPath(await run("/usr/bin/osascript", ["-e", script, ...args]));
}

async function chooseOnWindows(options: Options, run: RunProgram): Promise<string[] | null> {
  const dialog = options.folders
    ? `$dialog = New-Object System.Windows.Forms.FolderBrowserDialog
$dialog.Description = $env:DIALOG_TITLE
$dialog.ShowNewFolderButton = $env:DIALOG_CREATE -eq "yes"
$dialog.SelectedPath = $env:DIALOG_START
$chosen = "SelectedPath"`
    : `$dialog = New-Object System.Windows.Forms.OpenFileDialog
$dialog.Title = $env:DIALOG_TITLE
$dialog.InitialDirectory = $env:DIALOG_START
$chosen = "FileName"`;
  // `$dialog.$chosen` reads the property whose name the part above stored in `$chosen`. After a
  // cancel nothing is written.
  const script = `${dialog}
if ($dialog.ShowDialog($owner) -eq "OK") { [Console]::Out.Write($dialog.$chosen) }`;
  // Values go through the environment and never into the script's text, so a title with quotes or
  // `$(...)` stays plain text.
  const env = {
    DIALOG_TITLE: options.title,
    DIALOG_CREATE: options.create ? "yes" : "no",
    DIALOG_START: options.startIn,
  };
  return chosenPath(await run(powerShellProgram(), powerShellDialog(script), { env }));
}

/** Nothing but the path is printed, and nothing at all when the user closed the dialog. */
function chosenPath({ code, output }: ProgramResult): string[] | null {
  if (code !== 0)
    throw new VelkrinStudioError("The file dialog could not be shown.", ErrorKind.External);
  // Removes one line break at the end, not all white space, because a folder's name may end in a
  // space.
  const path = output.replace(/\r?\n$/, "");
  // "/Users/ann/My Apps/" loses its last slash, but a lone "/" stays, as it would otherwise become
  // an empty path.
  return path === "" ? null : [path.length > 1 ? path.replace(/\/$/, "") : path];
}
