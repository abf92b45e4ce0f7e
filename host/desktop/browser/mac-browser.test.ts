/*
 * Runs `chooseWindowBrowser` on a small bundle in a temporary folder, with a runner that records
 * each command line instead of executing it. The tests start it several times over the same `copy`
 * folder, because what one start leaves there decides what the next one does.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { applicationIcon } from "#host/core/project-files.ts";
import { chooseWindowBrowser } from "./mac-browser.ts";

let home: string;
let program: string;
let calls: string[];
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "mac-browser-"));
  const contents = join(home, "Google Chrome.app", "Contents");
  for (const folder of ["MacOS", "Resources"])
    mkdirSync(join(contents, folder), { recursive: true });
  program = join(contents, "MacOS", "Google Chrome");
  writeFileSync(program, "#!/bin/sh", { mode: 0o755 });
  // The modification time of this file is part of the version by which a copy counts as current.
  // Its content doesn't matter here, as no tool really runs.
  writeFileSync(join(contents, "Info.plist"), "");
  symlinkSync("MacOS", join(contents, "Current"));
  calls = [];
});
afterEach(() => rmSync(home, { recursive: true }));

const other = { name: "Edge", path: "/Applications/Microsoft Edge.app/Contents/MacOS/Edge" };

/**
 * Every recorded tool prints this, but only the search for the default browser reads it: the https
 * handler leads to the name "Chrome".
 */
const defaults = `<dict><key>LSHandlerRoleAll</key><string>com.google.chrome</string>
  <key>LSHandlerURLScheme</key><string>https</string></dict>`;

/** One start of the application; the system's own programs end with `code`. */
function choose(code = 0) {
  return chooseWindowBrowser({ name: "Chrome", path: program }, join(home, "copy"), {
    icon: applicationIcon,
    run: async (tool, args) => {
      calls.push([tool, ...args].join(" "));
      return { code, output: defaults, timedOut: false };
    },
    // Any name but "Chrome" finds nothing and would lead back to the installed browser, so
    // `other.path` in a result shows that the default was read.
    find: (last) => (last === "Chrome" ? other : null),
  });
}

test("the windows get a copy of the browser with its own name, made anew after an update", async () => {
  const browser = await choose();
  const bundle = join(home, "copy", "Morvint Studio.app");
  expect(browser.program).toBe(join(bundle, "Contents", "MacOS", "Google Chrome"));
  expect(existsSync(join(bundle, "Contents", "Current", "Google Chrome"))).toBe(true);
  expect(
    readFileSync(join(bundle, "Contents/Resources/studio.icns")).subarray(0, 4).toString(),
  ).toBe("icns");
  const properties = join(bundle, "Contents", "Info.plist");
  expect(calls).toContain(
    `/usr/bin/plutil -replace CFBundleIdentifier -string morvint-studio ${properties}`,
  );
  // The signature has to follow the last change to the bundle, and the trial start has to follow
  // the signature.
  expect(calls.slice(-2)).toEqual([
    `/usr/bin/codesign --force --sign - ${bundle}`,
    `${browser.program} --version`,
  ]);
  browser.confirm();

  calls = [];
  expect((await choose()).program).toBe(browser.program);
  expect(calls).toEqual([]);
  // Sets the time to one second after the epoch, so the stored version no longer matches and the
  // copy is made again.
  utimesSync(join(home, "Google Chrome.app", "Contents", "Info.plist"), 1, 1);
  await choose();
  expect(calls).not.toEqual([]);
});

test("a copy that cannot be made, or never showed a page, gives way to a browser that is not the default", async () => {
  expect((await choose(1)).program).toBe(other.path);
  // The failed attempt has left its version and its mark, by which the next start would give up at
  // once.
  rmSync(join(home, "copy"), { recursive: true });
  expect((await choose()).program).not.toBe(other.path);
  expect((await choose()).program).toBe(other.path);
});
