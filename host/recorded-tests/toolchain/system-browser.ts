/*
 * Looks for Chrome or Edge at the usual install paths of the platform and returns the channel name
 * for the first that exists. It only checks files and starts nothing, so a browser installed
 * elsewhere gives undefined, and the caller falls back to a download.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";

export type BrowserChannel = "chrome" | "msedge";

export const browserNames: Record<BrowserChannel, { full: string; short: string }> = {
  chrome: { full: "Google Chrome", short: "Chrome" },
  msedge: { full: "Microsoft Edge", short: "Edge" },
};

/** An installed browser that Playwright can drive, which spares the download of its own. */
export function detectSystemBrowserChannel(): BrowserChannel | undefined {
  const paths = browserPaths();
  // The order is the preference: with both installed, Chrome is taken.
  return (["chrome", "msedge"] as const).find((channel) =>
    paths[channel].some((path) => existsSync(path)),
  );
}

/**
 * Platforms other than macOS and Windows get the Linux paths.
 */
function browserPaths({ platform, env } = process): Record<BrowserChannel, string[]> {
  if (platform === "darwin") {
    const application = (name: string) => [`/Applications/${name}.app/Contents/MacOS/${name}`];
    return { chrome: application("Google Chrome"), msedge: application("Microsoft Edge") };
  }
  if (platform === "win32") {
    const programs = env.PROGRAMFILES ?? String.raw`C:\Program Files`;
    const programs32 = env["PROGRAMFILES(X86)"] ?? String.raw`C:\Program Files (x86)`;
    // A folder whose variable is unset or empty drops out. Without LOCALAPPDATA, Chrome has two
    // paths left to try instead of three.
    const within = (folders: (string | undefined)[], file: string) =>
      folders.flatMap((folder) => (folder ? join(folder, file) : []));
    return {
      chrome: within(
        [programs, programs32, env.LOCALAPPDATA],
        "Google/Chrome/Application/chrome.exe",
      ),
      msedge: within([programs32, programs], "Microsoft/Edge/Application/msedge.exe"),
    };
  }
  return {
    chrome: [
      "/usr/bin/google-chrome",
      "/usr/bin/google-chrome-stable",
      "/opt/google/chrome/chrome",
    ],
    msedge: ["/usr/bin/microsoft-edge"],
  };
}
