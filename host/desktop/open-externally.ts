import { realpath } from "node:fs/promises";
import { dirname, extname, resolve, win32 } from "node:path";
import { pathToFileURL } from "node:url";
import { errorMessage, ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { getWindowsSystemRoot, windowsSystemProgram } from "#host/base/windows-programs.ts";
import { SessionBus } from "./session-bus.ts";
import { type System, thisSystem } from "./system.ts";

const openableSchemes: ReadonlySet<string> = new Set(["http:", "https:", "mailto:"]);

/** Opens a link with the user's browser or mail program. */
export async function openExternal(url: string, system = thisSystem): Promise<void> {
  const parsed = URL.parse(url);
  if (!parsed || !openableSchemes.has(parsed.protocol))
    throw new VelkrinStudioError(`This link cannot be opened: ${url}`, ErrorKind.Validation);
  const failure = await open(parsed.href, system);
  if (failure) throw new VelkrinStudioError(failure, ErrorKind.External);
}

/**
 * Opens a file with its default application; returns the error text, empty on success. Callers know by
 * its extension that it is no program, but the system goes by the file to which a link leads.
 */
export async function openPath(path: string, system = thisSystem): Promise<string> {
  const file = resolve(path);
  const target = await realpath(file).catch(() => file);
  if (extname(target).toLowerCase() !== extname(file).toLowerCase())
    return `${file} is a link to a file of another kind`;
  return open(file, system);
}

async function open(target: string, { platform, launch }: System): Promise<string> {
  const [program, args] = openers[platform] ?? ["xdg-open", []];
  try {
    const code = await launch(program, [...args, target]);
    return code ? `No application could open ${target}` : "";
  } catch (error) {
    return errorMessage(error);
  }
}

const openers: Partial<Record<NodeJS.Platform, [program: string, args: string[]]>> = {
  darwin: ["/usr/bin/open", []],
  win32: [windowsSystemProgram("rundll32.exe"), ["url.dll,FileProtocolHandler"]],
};

/** Shows a file, selected, in the platform's file manager. */
export async function showInFolder(file: string, system = thisSystem): Promise<void> {
  const path = resolve(file);
  const { platform, launch } = system;
  if (platform === "darwin") {
    await launch("/usr/bin/open", ["-R", path]);
  } else if (platform === "win32") {
    await launch(win32.join(getWindowsSystemRoot(), "explorer.exe"), ["/select,", path]);
  } else if (!(await revealOnLinux(path, system))) {
    const failure = await open(dirname(path), system);
    if (failure)
      throw new VelkrinStudioError(
        `No file manager could show ${path}. ${failure}`,
        ErrorKind.External,
      );
  }
}

/** Returns false where no file manager offers to select a file. */
async function revealOnLinux(path: string, { env }: System): Promise<boolean> {
  const bus = await SessionBus.connect(env).catch(() => null);
  try {
    await bus?.call({
      destination: "org.freedesktop.FileManager1",
      path: "/org/freedesktop/FileManager1",
      interface: "org.freedesktop.FileManager1",
      member: "ShowItems",
      signature: "ass",
      body: [[pathToFileURL(path).href], ""],
    });
    return bus !== null;
  } catch {
    return false;
  } finally {
    bus?.close();
  }
}
