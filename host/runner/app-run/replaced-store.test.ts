/*
 * Checks from lists of open files whether a server's database was replaced, and which logs are
 * left over from it.
 */
import { expect, test } from "vitest";
import { hasReplacedStore, listFormerLogs } from "./replaced-store.ts";

const places = { folder: "/apps/shop", kept: "/data/kept-files" };

// In the last row the database is open both as deleted and as present. The log may then belong to
// the present one, so it is not listed.
test.each([
  ["that is as before", ["/apps/shop/shop.db", "/apps/shop/shop.db-wal"], false, []],
  ["that was replaced", ["/apps/shop/shop.db (deleted)"], true, []],
  ["that was discarded", ["/data/kept-files/shop/shop.db"], true, []],
  ["of another program", ["/tmp/shop.db (deleted)"], false, []],
  [
    "that was replaced with its log",
    ["/apps/shop/shop.db (deleted)", "/apps/shop/shop.db-wal (deleted)"],
    true,
    [],
  ],
  [
    "of which git ignores the log",
    ["/apps/shop/shop.db (deleted)", "/apps/shop/shop.db-wal", "/apps/shop/other.db-wal"],
    true,
    ["/apps/shop/shop.db-wal"],
  ],
  [
    "that was replaced, and the other one",
    ["/apps/shop/shop.db (deleted)", "/apps/shop/shop.db", "/apps/shop/shop.db-wal"],
    true,
    [],
  ],
])("a server has a database open %s", (_, files, isReplaced, logs) => {
  // The suffix ` (deleted)` in a row becomes the flag `isDeleted` and is cut from the path.
  const open = files.map((file) => ({
    path: file.replace(" (deleted)", ""),
    isDeleted: file.endsWith(" (deleted)"),
  }));
  expect(hasReplacedStore(open, places)).toBe(isReplaced);
  expect(listFormerLogs(open)).toEqual(logs);
});
