import { expect, test } from "vitest";
import { validatePreviewPath } from "./paths.ts";

test.each([
  [" about ", "/about"],
  ["?tab=2", "/?tab=2"],
  ["#top", "/#top"],
  ["/a/../b", "/b"],
])("the address %s stands for %s", (text, path) => {
  expect(validatePreviewPath(text)).toEqual({ type: "valid", path });
});

test.each(["//example.com", "/.//example.com", "/\t/example.com", "a\\b", "mailto:a@b"])(
  "the address %j would leave the app",
  (text) => expect(validatePreviewPath(text).type).toBe("invalid"),
);
