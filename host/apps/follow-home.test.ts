/*
 * Runs followHome once over stored folders from several former homes and checks which of them now
 * point into the test home. A folder moves when its old path is gone and the same place exists
 * under the present home; the others must keep their stored text.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { apps, db } from "#host/core/database/index.ts";
import { getAppsFolder, resetAppsFolderCache } from "#host/core/folders.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { loadApp } from "./app-records.ts";
import { followHome } from "./follow-home.ts";

const host = startTestHost();

test("projects are found in the home of a user who has another name on a new machine", () => {
  const add = (row: { path: string; directory?: string }) =>
    db
      .insert(apps)
      .values({ name: JSON.stringify(row), type: row.directory ? "chat" : "app", ...row })
      .returning()
      .get().id;
  const inHome = (place: string) => join(host.home, place);
  const ownApp = "Morvint Studio/Projects/Apps/shop";
  const ownNotes = "Morvint Studio/Projects/Workspaces/notes";
  // "Obra/lost" is not created, so the row that names it finds nothing here and keeps its old
  // path.
  for (const place of ["Obra/shop", ownApp, ownNotes, "Obra/here"])
    mkdirSync(inHome(place), { recursive: true });
  const shop = add({ path: "/home/ana before/Obra/shop" });
  // As in a company.
  const notes = add({ path: "", directory: `/net/office/ana/${ownNotes}` });
  // "/net/office/ana" doesn't look like a usual home. It becomes known as one through the
  // directory of `notes`, where it stands before "/Morvint Studio/Projects/Workspaces/".
  const ofCompany = add({ path: `/net/office/ana/${ownApp}` });
  const ofWindows = add({
    path: "",
    directory: String.raw`C:\Users\ana\Morvint Studio\Projects\Workspaces\notes`,
  });
  const lost = add({ path: "/home/ana before/Obra/lost" });
  // No known home begins this path, so it stays, although "Obra/shop" exists in the present home.
  const elsewhere = add({ path: "/mnt/disk/Obra/shop" });
  // Here "/home/ana" is cut off, and "disk/Morvint Studio/…" is not in the present home.
  const onMissingDisk = add({ path: `/home/ana/disk/${ownApp}` });
  const here = add({ path: inHome("Obra/here") });
  writeSettings({ customAppsFolder: "/home/ana before/Obra" });
  resetAppsFolderCache();

  followHome();
  expect([shop, lost, elsewhere, onMissingDisk, here].map((id) => loadApp(id).path)).toEqual([
    inHome("Obra/shop"),
    "/home/ana before/Obra/lost",
    "/mnt/disk/Obra/shop",
    `/home/ana/disk/${ownApp}`,
    inHome("Obra/here"),
  ]);
  expect(loadApp(ofCompany).path).toBe(inHome(ownApp));
  for (const id of [notes, ofWindows]) expect(loadApp(id).directory).toBe(inHome(ownNotes));
  expect(getAppsFolder()).toBe(inHome("Obra"));
});
