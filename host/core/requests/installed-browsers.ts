/*
 * Looks for a fixed list of browsers by testing whether their program files and profile folders
 * exist. Each entry of the table gives candidate paths for a platform, and
 * `detectInstalledBrowsers` turns every entry into one result, found or not, in the table's order.
 * Platform, environment, home and file check all come from a `BrowserMachine`, so another machine
 * can be put in place of the real one.
 */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { InstalledBrowser } from "#bridge/contracts/settings.ts";

export interface BrowserMachine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  home: string;
  /**
   * Handed to `find` as a bare function, so it can't rely on `this` and must ignore the extra
   * index and array arguments.
   */
  exists(path: string): boolean;
}

interface KnownBrowser {
  id: InstalledBrowser["id"];
  name: string;
  /** Where its program is; a Windows path is looked for in the folders of programs. */
  program: { linux?: string[]; windows?: string; macBundle?: string };
  /**
   * Gives the path where the profile would be, without checking that it is there; null means that
   * there is no place to look on this platform.
   */
  profile(machine: BrowserMachine): string | null;
}

/**
 * Takes the path first and the machine later, so that a table entry can be written before a home
 * folder is known.
 */
const inHome =
  (...path: string[]) =>
  ({ home }: BrowserMachine) =>
    join(home, ...path);

const knownBrowsers: KnownBrowser[] = [
  {
    id: "chrome",
    name: "Google Chrome",
    program: {
      linux: ["/usr/bin/google-chrome", "/usr/bin/google-chrome-stable"],
      windows: "Google/Chrome/Application/chrome.exe",
      macBundle: "Google Chrome",
    },
    profile({ platform, env, home }) {
      if (platform === "win32") {
        return join(env.LOCALAPPDATA ?? "", "Google/Chrome/User Data/Default");
      }
      return platform === "darwin"
        ? join(home, "Library/Application Support/Google/Chrome/Default")
        : join(home, ".config/google-chrome/Default");
    },
  },
  {
    id: "chromium",
    name: "Chromium",
    program: { linux: ["/usr/bin/chromium", "/usr/bin/chromium-browser"] },
    profile: inHome(".config/chromium/Default"),
  },
  {
    id: "brave",
    name: "Brave",
    program: {
      linux: ["/usr/bin/brave-browser", "/usr/bin/brave"],
      windows: "BraveSoftware/Brave-Browser/Application/brave.exe",
      macBundle: "Brave Browser",
    },
    profile: inHome(".config/BraveSoftware/Brave-Browser/Default"),
  },
  {
    id: "edge",
    name: "Microsoft Edge",
    program: {
      linux: ["/usr/bin/microsoft-edge", "/usr/bin/microsoft-edge-stable"],
      windows: "Microsoft/Edge/Application/msedge.exe",
      macBundle: "Microsoft Edge",
    },
    profile: inHome(".config/microsoft-edge/Default"),
  },
  {
    id: "opera",
    name: "Opera",
    program: { linux: ["/usr/bin/opera"] },
    profile: inHome(".config/opera/Default"),
  },
  {
    id: "firefox",
    name: "Firefox",
    program: {
      linux: ["/usr/bin/firefox"],
      windows: "Mozilla Firefox/firefox.exe",
      macBundle: "Firefox",
    },
    profile: inHome(".mozilla/firefox"),
  },
  {
    id: "safari",
    name: "Safari",
    program: {},
    // Off macOS there is neither a profile path nor a program path, so Safari is listed there but
    // never detected.
    profile: ({ platform, home }) => (platform === "darwin" ? join(home, "Library/Safari") : null),
  },
];

/**
 * Holds the exceptions only; a browser without an entry gets "embedded-profile".
 */
const sessionImports: Partial<Record<InstalledBrowser["id"], InstalledBrowser["sessionImport"]>> = {
  firefox: "external-bridge",
  safari: "unsupported",
};

/**
 * Platform and home are read once, when the module loads; files are looked up anew at each
 * detection.
 */
const thisMachine: BrowserMachine = {
  platform: process.platform,
  env: process.env,
  home: homedir(),
  exists: existsSync,
};

/** Every browser that the system knows, with what is found of it; only looks for files. */
export function detectInstalledBrowsers(machine = thisMachine): InstalledBrowser[] {
  // Maps without filtering, so a browser that isn't found stays in the list with null paths and
  // `detected` false.
  return knownBrowsers.map((browser) => {
    const profile = browser.profile(machine);
    // The first existing candidate wins, so the order of the paths in the table is their
    // preference.
    const executablePath = programPaths(browser, machine).find(machine.exists) ?? null;
    // Program and profile are judged apart: a profile left without its program still makes the
    // browser detected.
    const profilePath = profile !== null && machine.exists(profile) ? profile : null;
    const sessionImport = sessionImports[browser.id] ?? "embedded-profile";
    return {
      id: browser.id,
      name: browser.name,
      executablePath,
      profilePath,
      detected: executablePath !== null || profilePath !== null,
      sessionImport,
      note:
        sessionImport === "external-bridge"
          ? "Uses the optional external browser bridge so existing cookies stay in the browser profile."
          : "Safari session import is not available to embedded Chromium on this platform.",
    };
  });
}

/**
 * Lists candidates for the current platform only. For Firefox on Windows with PROGRAMFILES set to
 * "C:\Program Files" and the other two folders unset, the one candidate is "C:\Program
 * Files\Mozilla Firefox\firefox.exe".
 */
function programPaths({ program }: KnownBrowser, { platform, env }: BrowserMachine): string[] {
  const { linux = [], windows, macBundle } = program;
  if (platform === "linux") return linux;
  if (platform === "darwin" && macBundle) {
    // The bundle and the program inside it share one name, so `macBundle` is used twice.
    return [`/Applications/${macBundle}.app/Contents/MacOS/${macBundle}`];
  }
  if (platform === "win32" && windows) {
    const folders = [env.LOCALAPPDATA, env.PROGRAMFILES, env["PROGRAMFILES(X86)"]];
    // A folder whose variable is unset or empty is left out, as `join` would throw on undefined.
    return folders.flatMap((folder) => (folder ? [join(folder, windows)] : []));
  }
  // Reached by an entry without a path for this platform, such as Safari on macOS, which is then
  // found by its profile alone.
  return [];
}
