import { accessSync, constants, existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

export interface BrowserPath {
  name: string;
  path: string;
}

interface Machine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
  isProgram(path: string): boolean;
}

// Older ones lack protocol commands that the windows need.
const oldestVersion = 128;

/** There is no browser to render the windows with; the message is for the user. */
export class BrowserNotFoundError extends Error {
  override name = "BrowserNotFoundError";

  constructor(found = "None") {
    super(
      `Morvint Studio needs Chrome, Chromium, Edge or Brave (version ${oldestVersion} or later). ` +
        `${found} was found.`,
    );
  }
}

/** `browser` is how it names itself over the protocol, such as "Chrome/156.0.7300.12". */
export function assertRecentBrowser(browser: string): void {
  const version = Number(/\/(\d+)/.exec(browser)?.[1]);
  if (version < oldestVersion) throw new BrowserNotFoundError(`Only version ${version}`);
}

const linuxPrograms: [name: string, program: string][] = [
  ["Chrome", "google-chrome-stable"],
  ["Chrome", "google-chrome"],
  ["Chromium", "chromium"],
  ["Chromium", "chromium-browser"],
  ["Edge", "microsoft-edge-stable"],
  ["Brave", "brave-browser"],
];

const macPrograms: [name: string, program: string][] = [
  ["Chrome", "Google Chrome.app/Contents/MacOS/Google Chrome"],
  ["Chromium", "Chromium.app/Contents/MacOS/Chromium"],
  ["Edge", "Microsoft Edge.app/Contents/MacOS/Microsoft Edge"],
  ["Brave", "Brave Browser.app/Contents/MacOS/Brave Browser"],
];

const windowsPrograms: [name: string, program: string][] = [
  ["Chrome", "Google\\Chrome\\Application\\chrome.exe"],
  ["Chromium", "Chromium\\Application\\chrome.exe"],
  ["Edge", "Microsoft\\Edge\\Application\\msedge.exe"],
  ["Brave", "BraveSoftware\\Brave-Browser\\Application\\brave.exe"],
];

const thisMachine: Machine = {
  platform: process.platform,
  env: process.env,
  home: homedir(),
  isProgram: (path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  },
};

/**
 * The installed browser that renders the windows: the configured one, else the first that is found.
 * The one with the name `last` is taken only where there is no other.
 */
export function findBrowser(
  configured?: string,
  machine = thisMachine,
  last?: string,
): BrowserPath | null {
  if (configured && machine.isProgram(configured)) return { name: "configured", path: configured };
  const installed = candidates(machine).filter(({ path }) => machine.isProgram(path));
  const found = installed.find(({ name }) => name !== last) ?? installed[0];
  return found ? { ...found, path: realProgram(found.path) } : null;
}

function candidates({ platform, env, home }: Machine): BrowserPath[] {
  const [programs, folders] =
    platform === "darwin"
      ? [macPrograms, ["/Applications", join(home, "Applications")]]
      : platform === "win32"
        ? [windowsPrograms, [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA]]
        : [linuxPrograms, (env.PATH ?? "").split(delimiter)];
  const all = programs.flatMap(([name, program]) =>
    folders.flatMap((folder) => (folder ? [{ name, path: join(folder, program) }] : [])),
  );
  // Sandboxed packages may not reach our profile folder or the pipe.
  const confined = ({ path }: BrowserPath) => /^\/(snap|var\/lib\/flatpak)\//.test(path);
  return [...all.filter((one) => !confined(one)), ...all.filter(confined)];
}

// Debian starts Chromium through a shell script, which costs time at every new window.
function realProgram(path: string): string {
  const debian = "/usr/lib/chromium/chromium";
  return path === "/usr/bin/chromium" && existsSync(debian) ? debian : path;
}
