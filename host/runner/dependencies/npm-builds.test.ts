/*
 * Checks which packages an npm install would leave unbuilt, with a shell script in place of npm
 * that does no more than print a version. Each case lays its files over an app whose lock file
 * wants better-sqlite3 12.0.0, then compares what is installed with what is wanted.
 */
import { chmodSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { findNpmBuilds, readNpmPackages } from "./npm-builds.ts";

const host = startTestHost();
afterEach(() => void vi.unstubAllEnvs());

/**
 * Only better-sqlite3 varies in version. `odd` has a script but is expected in no result, and
 * `prisma` has none noted.
 */
const lock = (sqlite: string) =>
  JSON.stringify({
    packages: {
      "": { hasInstallScript: true, dependencies: { "better-sqlite3": "12", sharp: "0.33" } },
      "node_modules/better-sqlite3": { version: sqlite, hasInstallScript: true },
      "node_modules/a/node_modules/@swc/core": { version: "1.0.0", hasInstallScript: true },
      "node_modules/odd": { version: "1.0.0", hasInstallScript: true },
      "node_modules/prisma": { version: "1.0.0" },
    },
  });

// In the fifth case sharp counts because its range went from 0.33 to 0.34, and bcrypt because the
// lock file lacks it.
test.each([
  ["12.2.3", {}, ["better-sqlite3", "@swc/core"]],
  ["12.2.3", { "node_modules/.package-lock.json": lock("11.0.0") }, ["better-sqlite3"]],
  ["12.2.3", { "node_modules/.package-lock.json": lock("12.0.0") }, []],
  ["12.2.3", { "package.json": '{"allowScripts":{"@swc/core@1.0.0":true}}' }, ["better-sqlite3"]],
  [
    "12.2.3",
    {
      "node_modules/.package-lock.json": lock("12.0.0"),
      "package.json":
        '{"dependencies":{"better-sqlite3":"12","sharp":"0.34","bcrypt":"6","new":"1"}}',
    },
    ["sharp", "bcrypt"],
  ],
  ["11.19.1", {}, []],
])("with npm %s and %o, an install leaves %o unbuilt", async (version, files, expected) => {
  // The warning comes before the version, so reading the first line alone would not do.
  writeFiles(host.home, { npm: `#!/bin/sh\necho "npm warn x"\necho ${version}\n` });
  chmodSync(join(host.home, "npm"), 0o755);
  vi.stubEnv("PATH", host.home + delimiter + process.env.PATH);
  const { folder } = host.addApp({ "package-lock.json": lock("12.0.0"), ...files });
  const wanted = await readNpmPackages(folder, "package-lock.json");
  expect(await findNpmBuilds(folder, await readNpmPackages(folder), wanted)).toEqual(expected);
});
