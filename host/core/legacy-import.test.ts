import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { afterEach, beforeEach, expect, test } from "vitest";
import { openDatabase } from "./database/open.ts";
import { offerLegacyImport, type ImportFolders } from "./legacy-import.ts";

let root: string;
let folders: ImportFolders;
let shown: string[];

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "legacy-import-"));
  folders = { userData: join(root, "new"), legacy: join(root, "velkrin-studio") };
  mkdirSync(folders.legacy);
  shown = [];
});
afterEach(() => rmSync(root, { recursive: true }));

const offer = (answer: number, { isQuitting = false } = {}) =>
  offerLegacyImport(
    {
      message: async (_window, { message }) => {
        shown.push(message);
        return answer;
      },
    },
    { folders, isQuitting: () => isQuitting },
  );
const found = "We found an existing VelkrinStudio installation on this computer.";
const imported = "Your VelkrinStudio data has been imported.";
const failed = "We couldn't import your existing VelkrinStudio data.";

test("settings and database are taken over, and the offer is made once", async () => {
  writeFileSync(join(folders.legacy, "user-settings.json"), '{"language":"fr"}');
  const older = openDatabase(join(folders.legacy, "sqlite.db")).$client;
  older.exec("INSERT INTO apps (name, path) VALUES ('Shop', 'shop')");
  await offer(0);
  older.close();

  expect(shown).toEqual([found, imported]);
  expect(readFileSync(join(folders.userData, "user-settings.json"), "utf8")).toContain("fr");
  const database = openDatabase(join(folders.userData, "morvint.db"));
  expect(database.query.apps.findMany().sync()).toMatchObject([{ name: "Shop" }]);
  database.$client.close();

  await offer(0);
  expect(shown).toHaveLength(2);
});

test("who declines is not asked again", async () => {
  writeFileSync(join(folders.legacy, "user-settings.json"), "{}");
  await offer(1);
  await offer(0);
  expect(shown).toEqual([found]);
  expect(existsSync(join(folders.userData, "user-settings.json"))).toBe(false);
});

test.each([
  ["nothing to import", () => {}],
  [
    "data of its own",
    () => {
      writeFileSync(join(folders.legacy, "sqlite.db"), "");
      mkdirSync(folders.userData);
      writeFileSync(join(folders.userData, "morvint.db"), "");
    },
  ],
  [
    "the older product's own folder",
    () => {
      writeFileSync(join(folders.legacy, "user-settings.json"), "{}");
      folders.userData = folders.legacy;
    },
  ],
])("no offer with %s", async (_case, prepare) => {
  prepare();
  await offer(0);
  expect(shown).toEqual([]);
});

test("a database that can't be brought up to date does not become ours", async () => {
  const foreign = new Sqlite(join(folders.legacy, "sqlite.db"));
  foreign.exec("CREATE TABLE apps (id integer)");
  foreign.close();
  await offer(0);
  expect(shown).toEqual([found, failed]);
  expect(readdirSync(folders.userData)).toEqual([".legacy-velkrin-studio-import-checked"]);
});

test("a quit during the question is no decision", async () => {
  writeFileSync(join(folders.legacy, "user-settings.json"), "{}");
  await offer(1, { isQuitting: true });
  await offer(1);
  expect(shown).toHaveLength(2);
});
