/*
 * Checks the desktop entry that makes links open the application on Linux: first the command line
 * alone for several ways of starting, then the whole registration in a temporary data home. The
 * tools are replaced by a recorder whose answer each test can change.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ProgramResult } from "#host/base/run-program.ts";
import { desktopEntryCommand, type Launch, registerLinuxProtocolHandler } from "./linux.ts";

const started: Launch = {
  isPackaged: false,
  execPath: "/usr/bin/node",
  argv: ["/usr/bin/node", "/srv/my $app/main.js", "--background"],
  env: {},
};

// Each row replaces parts of the launch above. The path is quoted for its space and its "$" is
// escaped; "--background" is not passed on. A percent sign is doubled and puts "env" in front.
// APPIMAGE counts only for a packaged application, so one inherited from a terminal is ignored.
test.each<[string, Partial<Launch>, string]>([
  ["from its sources", {}, '/usr/bin/node "/srv/my \\$app/main.js" %u'],
  [
    "in development",
    { env: { NODE_ENV: "development" } },
    'env NODE_ENV=development VELKRIN_STUDIO_DEV_USER_DATA_DIR=/data /usr/bin/node "/srv/my \\$app/main.js" %u',
  ],
  [
    "as an AppImage",
    { isPackaged: true, env: { APPIMAGE: "/apps/My%20M.AppImage" } },
    'env "/apps/My%%20M.AppImage" %u',
  ],
  ["from another AppImage's terminal", { argv: [], env: { APPIMAGE: "/x" } }, "/usr/bin/node %u"],
])("a link starts the application as it was started: %s", (_case, launch, exec) => {
  expect(desktopEntryCommand({ ...started, ...launch }, "/data").exec).toBe(exec);
});

let dataHome: string;
beforeEach(() => (dataHome = mkdtempSync(join(tmpdir(), "url-handler-"))));
afterEach(() => rmSync(dataHome, { recursive: true, force: true }));

/**
 * Answers each tool with success, except for the fields given in the result.
 */
async function register(result: Partial<ProgramResult>, platform: NodeJS.Platform = "linux") {
  const calls: string[] = [];
  await registerLinuxProtocolHandler(undefined, {
    platform,
    mode: "production",
    launch: { ...started, env: { XDG_DATA_HOME: dataHome } },
    run: async (program, args) => {
      calls.push([program, ...args].join(" "));
      return { code: 0, output: "", timedOut: false, ...result };
    },
  });
  return calls;
}

test("writes the entry, removes the older one and makes it the default for each scheme", async () => {
  const folder = join(dataHome, "applications");
  mkdirSync(folder);
  writeFileSync(join(folder, "velkrinStudio-url-handler.desktop"), "");
  const entry = "morvint-studio-url-handler.desktop";
  // The database is updated once, then each of the three schemes gets its own call.
  expect(await register({})).toEqual([
    `update-desktop-database ${folder}`,
    `xdg-mime default ${entry} x-scheme-handler/morvintstudio`,
    `xdg-mime default ${entry} x-scheme-handler/morvint`,
    `xdg-mime default ${entry} x-scheme-handler/velkrinstudio`,
  ]);
  expect(existsSync(join(folder, "velkrinStudio-url-handler.desktop"))).toBe(false);
  expect(readFileSync(join(folder, entry), "utf8").split("\n")).toEqual([
    "[Desktop Entry]",
    "Type=Application",
    "Name=Morvint Studio",
    'Exec=/usr/bin/node "/srv/my \\$app/main.js" %u',
    "TryExec=/usr/bin/node",
    "MimeType=x-scheme-handler/morvintstudio;x-scheme-handler/morvint;x-scheme-handler/velkrinstudio;",
    expect.stringMatching(/^Icon=\/.*\/assets\/icon\/logo\.png$/),
    "StartupWMClass=morvint-studio",
    "NoDisplay=true",
    "Terminal=false",
    "",
  ]);
});

test("goes on when a tool fails, and does nothing on other systems", async () => {
  // A code of null counts as a failure, yet all four calls are made: one for the database and
  // three for the schemes.
  expect(await register({ code: null, timedOut: true })).toHaveLength(4);
  // Removed so that the last check can show that another platform does not create it again.
  rmSync(join(dataHome, "applications"), { recursive: true });
  expect(await register({}, "darwin")).toEqual([]);
  expect(existsSync(join(dataHome, "applications"))).toBe(false);
});
