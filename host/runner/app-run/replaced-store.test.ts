import { expect, test } from "vitest";
import { hasReplacedStore } from "./replaced-store.ts";

const places = { folder: "/apps/shop", kept: "/data/kept-files" };

test.each([
  ["that is as before", ["/apps/shop/shop.db"], false],
  ["that was replaced", ["/apps/shop/shop.db (deleted)"], true],
  ["that was discarded", ["/data/kept-files/shop/shop.db"], true],
  ["of another program", ["/tmp/shop.db (deleted)"], false],
  [
    "that was replaced with its log",
    ["/apps/shop/shop.db (deleted)", "/apps/shop/shop.db-wal (deleted)"],
    true,
  ],
  [
    "of which git ignores the log",
    ["/apps/shop/shop.db (deleted)", "/apps/shop/shop.db-wal"],
    false,
  ],
])("a server has a database open %s", (_, files, isReplaced) => {
  const open = files.map((file) => ({
    path: file.replace(" (deleted)", ""),
    isDeleted: file.endsWith(" (deleted)"),
  }));
  expect(hasReplacedStore(open, places)).toBe(isReplaced);
});
