/*
 * Pins which typed addresses become a path inside the app, which are refused, and which encoded
 * letters of a path are shown decoded.
 */
import { expect, test } from "vitest";
import { readablePath, validatePreviewPath } from "./paths.ts";

test.each([
  [" about ", "/about"],
  ["?tab=2", "/?tab=2"],
  ["#top", "/#top"],
  ["/a/../b", "/b"],
])("the address %s stands for %s", (text, path) => {
  expect(validatePreviewPath(text)).toEqual({ type: "valid", path });
});

// The URL parser drops the tab, so the third address is read as "//example.com" and names another
// host.
test.each(["//example.com", "/.//example.com", "/\t/example.com", "a\\b", "mailto:a@b"])(
  "the address %j would leave the app",
  (text) => expect(validatePreviewPath(text).type).toBe("invalid"),
);

test.each([
  ["/%D7%94%D7%A6%D7%92%D7%95%D7%AA?a=%26", "/הצגות?a=%26"],
  // A broken letter, and one that turns the text after it around.
  ["/%D7/%E2%80%AEa", "/%D7/%E2%80%AEa"],
])("the path %s reads %s", (path, shown) => expect(readablePath(path)).toBe(shown));
