/*
 * Runs the browser detection against made-up machines, so that no result depends on what is
 * installed where the tests run. One test fixes the full list and its order, the other the paths
 * found on each platform.
 */
import { expect, test } from "vitest";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { type BrowserMachine, detectInstalledBrowsers } from "./installed-browsers.ts";

/**
 * A path exists only if it is spelled exactly as in `files`. The environment is empty by default,
 * so a Windows machine needs `folders` for its programs to be found.
 */
const machine = (
  platform: NodeJS.Platform,
  files: string[],
  env: NodeJS.ProcessEnv = {},
): BrowserMachine => ({ platform, env, home: "/home/a", exists: (path) => files.includes(path) });

test("a machine without browsers still lists all seven", () => {
  const browsers = detectInstalledBrowsers(machine("linux", []));
  // Equality after parsing shows that the contract accepts the list and neither drops nor changes
  // a field.
  expect(settingsContracts.getInstalledBrowsers.output.parse(browsers)).toEqual(browsers);
  expect(browsers.map(({ id, detected, sessionImport }) => [id, detected, sessionImport])).toEqual([
    ["chrome", false, "embedded-profile"],
    ["chromium", false, "embedded-profile"],
    ["brave", false, "embedded-profile"],
    ["edge", false, "embedded-profile"],
    ["opera", false, "embedded-profile"],
    ["firefox", false, "external-bridge"],
    ["safari", false, "unsupported"],
  ]);
});

/**
 * The second of Chrome's two Linux paths, so the search has to go past a first one that is
 * missing.
 */
const program = "/usr/bin/google-chrome-stable";
const macProgram = "/Applications/Brave Browser.app/Contents/MacOS/Brave Browser";
const folders = { LOCALAPPDATA: "/local", PROGRAMFILES: "/programs" };
/**
 * Lies under PROGRAMFILES; the candidate under LOCALAPPDATA is tried before it and isn't there.
 */
const windowsProgram = "/programs/Google/Chrome/Application/chrome.exe";
const windowsProfile = "/local/Google/Chrome/User Data/Default";

test.each<[string, BrowserMachine, string, string | null, string | null]>([
  ["a program on Linux", machine("linux", [program]), "chrome", program, null],
  [
    "a profile alone",
    machine("linux", ["/home/a/.mozilla/firefox"]),
    "firefox",
    null,
    "/home/a/.mozilla/firefox",
  ],
  ["a program on macOS", machine("darwin", [macProgram]), "brave", macProgram, null],
  [
    "the profile of the system's own browser",
    machine("darwin", ["/home/a/Library/Safari"]),
    "safari",
    null,
    "/home/a/Library/Safari",
  ],
  [
    "a program and its profile on Windows",
    machine("win32", [windowsProgram, windowsProfile], folders),
    "chrome",
    windowsProgram,
    windowsProfile,
  ],
])("finds %s", (_, where, id, executablePath, profilePath) => {
  const found = detectInstalledBrowsers(where).filter(({ detected }) => detected);
  // The array has one element, so a second browser detected by mistake would fail the case too.
  expect(found).toEqual([expect.objectContaining({ id, executablePath, profilePath })]);
});
