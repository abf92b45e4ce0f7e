import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { apps, closeDatabase, db } from "#host/core/database/index.ts";
import { setShellUserData } from "#host/core/folders.ts";
import { openData } from "./open-data.ts";

test("a database that was emptied or lost is replaced, and the user is told", async () => {
  const userData = mkdtempSync(join(tmpdir(), "open-data-"));
  setShellUserData(userData);
  onTestFinished(() => {
    closeDatabase();
    setShellUserData(null);
    rmSync(userData, { recursive: true });
  });
  const shown: string[] = [];
  const dialogs = {
    message: async () => 0,
    error: async (title: string, text: string) => void shown.push(`${title}: ${text}`),
  };
  // On the first start they come from the older product, and no database was there to be lost.
  writeFileSync(join(userData, "user-settings.json"), '{"hasRunBefore":true}');
  expect(await openData(dialogs)).toBe(true);
  expect(shown).toEqual([]);

  const file = join(userData, "morvint.db");
  for (const lose of [() => writeFileSync(file, ""), () => rmSync(file)]) {
    closeDatabase();
    lose();
    expect(await openData(dialogs)).toBe(true);
    expect(db.select().from(apps).all()).toEqual([]);
  }
  expect(shown).toEqual([
    expect.stringMatching(/^The database was empty: .*no earlier copy.*apps are untouched/s),
    expect.stringMatching(/^The database was missing: /),
  ]);
});
