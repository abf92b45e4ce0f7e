/*
 * Checks which browser is chosen and which version is refused, without needing one installed. A
 * made-up machine stands in for the platform, the environment and the disk, so the search for all
 * three systems runs on any of them.
 */
import { expect, test } from "vitest";
import { assertRecentBrowser, findBrowser } from "./browser-path.ts";

function machineWith(platform: NodeJS.Platform, programs: string[]) {
  return {
    platform,
    env: {
      PATH: "/snap/bin:/opt/bin:/usr/bin",
      ProgramFiles: "C:\\Program Files",
      LOCALAPPDATA: "C:\\Users\\ann\\AppData\\Local",
    },
    home: "/Users/ann",
    // Windows paths mix both separators when joined on another system, so they are compared with
    // forward slashes only.
    isProgram: (path: string) => programs.includes(path.replaceAll("\\", "/")),
  };
}

const onMac = "/Users/ann/Applications/Google Chrome.app/Contents/MacOS/Google Chrome";

// The list of known programs decides, not the order given here: Brave stands first in the first
// case, yet Chrome is found.
test.each<[string, NodeJS.Platform, string[], string | undefined]>([
  ["Chrome comes first", "linux", ["/usr/bin/brave-browser", "/usr/bin/google-chrome"], "Chrome"],
  ["confined packages last", "linux", ["/snap/bin/chromium", "/usr/bin/brave-browser"], "Brave"],
  ["but they may serve", "linux", ["/snap/bin/chromium"], "Chromium"],
  ["the user's own folder", "darwin", [onMac], "Chrome"],
  ["Edge", "win32", ["C:/Program Files/Microsoft/Edge/Application/msedge.exe"], "Edge"],
  ["none", "linux", ["/usr/bin/firefox"], undefined],
])("finds a browser: %s", (_case, platform, programs, name) => {
  // Where nothing is found, `?.` turns null into the undefined that the last case expects.
  expect(findBrowser(undefined, machineWith(platform, programs))?.name).toBe(name);
});

test("takes the one that is to be spared only where there is no other", () => {
  const [chrome, edge] = ["/usr/bin/google-chrome", "/usr/bin/microsoft-edge-stable"];
  const found = (...programs: string[]) =>
    findBrowser(undefined, machineWith("linux", programs), "Chrome")?.path;
  // With both installed, the name "Chrome" is passed over; alone, it is still taken.
  expect([found(chrome, edge), found(chrome)]).toEqual([edge, chrome]);
});

test("prefers the configured browser as long as it exists", () => {
  const machine = machineWith("linux", ["/opt/bin/chromium", "/home/ann/chromium/chrome"]);
  expect(findBrowser("/home/ann/chromium/chrome", machine)?.path).toBe("/home/ann/chromium/chrome");
  // Under /usr/bin, Chromium's path could be swapped for Debian's after a look at the real disk;
  // under /opt/bin it stays.
  expect(findBrowser("/gone/chrome", machine)?.path).toBe("/opt/bin/chromium");
});

test("refuses a browser that is too old", () => {
  assertRecentBrowser("HeadlessChrome/156.0.7300.12");
  expect(() => assertRecentBrowser("Chrome/90.0.4430.85")).toThrow(
    "Morvint Studio needs Chrome, Chromium, Edge or Brave (version 128 or later). Only version 90 was found.",
  );
});
