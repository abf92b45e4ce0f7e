/*
 * Checks how an app's variables are listed, revealed and changed in its .env.local. Requests go
 * through the registered handlers, and the file is then read directly or through Vite, since both
 * its exact text and what an app makes of it matter. The cases include dollar signs, linked files,
 * keys that can't be stored and an app that doesn't exist.
 */
import { readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { loadEnv } from "vite";
import { expect, test } from "vitest";
import { type EnvVarChange, miscContracts } from "#bridge/contracts/misc.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerAppEnvVarHandlers } from "./app-env-vars.ts";

const projects = temporaryProjects();
/**
 * Collects what the handlers report. It is shared and never emptied, so the check for a single
 * report holds only in the test that runs first.
 */
const synced: unknown[] = [];
registerAppEnvVarHandlers((change) => void synced.push(change));
const window = new TestWindow();
const { getAppEnvVars, revealAppEnvVar, changeAppEnvVars } = miscContracts;

test("an app's variables are listed by name, revealed one by one, and changed in their place", async () => {
  const { id: appId, folder } = projects.add("shop");
  const file = () => readFileSync(join(folder, ".env.local"), "utf8");
  const change = (...changes: EnvVarChange[]) =>
    window.request(changeAppEnvVars, { appId, changes });
  expect(await window.request(getAppEnvVars, { appId })).toEqual([]);
  // Changes without a from add variables, in the order given.
  await change(
    { to: { key: "URL", value: "https://a.b" } },
    { to: { key: "NAME", value: "Shop" } },
  );
  expect(file()).toBe("URL=https://a.b\nNAME=Shop\n");
  // The mask keeps the permission bits of group and others, which must all be off: 0o600 gives 0,
  // while 0o644 would give 0o044.
  expect(statSync(join(folder, ".env.local")).mode & 0o077).toBe(0);
  // Two changes in one request lead to one report.
  expect(synced).toMatchObject([{ appId, changedPaths: [".env.local"] }]);

  // Here from names the variable to replace. The new one takes over its line, and the space in the
  // value calls for quotes.
  await change({ from: "URL", to: { key: "SITE", value: "My shop" } });
  expect(file()).toBe('SITE="My shop"\nNAME=Shop\n');
  expect(await window.request(getAppEnvVars, { appId })).toEqual(["SITE", "NAME"]);
  expect(await window.request(revealAppEnvVar, { appId, key: "SITE" })).toBe("My shop");
  // A from without a to removes the variable. The file itself stays, empty.
  await change({ from: "SITE" }, { from: "NAME" });
  expect(file()).toBe("");
});

test("an app reads a value with dollar signs as it was typed", async () => {
  // The dependency on Vite is what matters here: the end of the test takes it away and expects the
  // value to be written differently.
  const manifest = JSON.stringify({ devDependencies: { vite: "7" } });
  const files = { "package.json": manifest, ".env": "SERVER=db" };
  const { id: appId, folder } = projects.add("shop", files);
  // No variable is called word or x, so the dollar signs of PASSWORD must survive. SERVER comes
  // from .env and NAME from this list, so references to them are filled in; PORT falls back to
  // 3000, and the backslash in ESCAPED keeps its dollar sign literal.
  const typed = {
    PASSWORD: "a$word${x}$2$",
    ADDRESS: "http://${SERVER}/$SERVER",
    ESCAPED: "a\\$b",
    PORT: "${SHOP_PORT:-3000}",
    NAME: "harbour",
    TITLE: "$NAME shop",
  };
  const changes = Object.entries(typed).map(([key, value]) => ({ to: { key, value } }));
  await window.request(changeAppEnvVars, { appId, changes });
  // The empty prefix makes Vite return all variables, not just those that begin with VITE_.
  expect(loadEnv("development", folder, "")).toMatchObject({
    PASSWORD: typed.PASSWORD,
    ADDRESS: "http://db/db",
    ESCAPED: "a$b",
    PORT: "3000",
    TITLE: "harbour shop",
  });
  const reveal = (key: string) => window.request(revealAppEnvVar, { appId, key });
  // The value is shown as it was typed, without the escapes it needs in the file.
  expect(await reveal("PASSWORD")).toBe(typed.PASSWORD);

  // Other programs would read the backslash, too.
  writeFileSync(join(folder, "package.json"), "{}");
  // Writes the same values again, now for a project without Vite, so the password must stand in
  // the file unescaped.
  await window.request(changeAppEnvVars, { appId, changes });
  expect(readFileSync(join(folder, ".env.local"), "utf8")).toContain(`PASSWORD=${typed.PASSWORD}`);
});

test("a file of variables that several apps share by links stays shared, with its comments", async () => {
  const { id: appId, folder } = projects.add("shop");
  // The last line has no line break, and the expected text shows that none is added.
  const other = projects.add("shared", { env: "# Shared\nA=0\n\n# Own\nB=0" });
  const shared = join(other.folder, "env");
  symlinkSync(shared, join(folder, ".env.local"));
  // The first change renames A on its line. The second has no from, but B exists already, so its
  // value is replaced and no second B is added.
  const changes = [{ from: "A", to: { key: "NEW", value: "1" } }, { to: { key: "B", value: "1" } }];
  await window.request(changeAppEnvVars, { appId, changes });
  // Read through the other project: had the link been replaced by a file of its own, the old text
  // would still be here.
  expect(readFileSync(shared, "utf8")).toBe("# Shared\nNEW=1\n\n# Own\nB=1");
});

test("a link to a file that is in no project changes nothing there", async () => {
  const { id: appId, folder } = projects.add("shop");
  // Made with folder instead of add, so this directory belongs to no app, unlike the one in the
  // test before.
  const profile = join(projects.folder("home", { ".profile": "umask 022" }), ".profile");
  symlinkSync(profile, join(folder, ".env.local"));
  const changes = [{ to: { key: "A", value: "1" } }];
  await expect(window.request(changeAppEnvVars, { appId, changes })).rejects.toThrow("outside");
  expect(readFileSync(profile, "utf8")).toBe("umask 022");
});

// A line break would start a second variable, A=B with value 1 would be read as A with the value
// B=1, a leading # would make a comment, and an empty key leaves no name to read.
test.each([
  { key: "A\nSECRET", value: "1" },
  { key: "A=B", value: "1" },
  { key: "#A", value: "1" },
  { key: "", value: "1" },
])("%j, which would be read back as something else, is refused", async (to) => {
  const { id: appId, folder } = projects.add("shop", { ".env.local": "A=0" });
  const request = window.request(changeAppEnvVars, { appId, changes: [{ to }] });
  await expect(request).rejects.toThrow("can't be stored in .env.local");
  // The variable from before must still be there, so the refusal comes before the file is written.
  expect(readFileSync(join(folder, ".env.local"), "utf8")).toBe("A=0");
});

test("an app that is gone has no variables", async () => {
  // Even an empty list of changes fails, so the app is looked up whether or not there is something
  // to write.
  const change = window.request(changeAppEnvVars, { appId: 99, changes: [] });
  await expect(change).rejects.toThrow("Failed to set environment variables: App not found");
  const get = window.request(getAppEnvVars, { appId: 99 });
  await expect(get).rejects.toThrow("Failed to get environment variables: App not found");
});
