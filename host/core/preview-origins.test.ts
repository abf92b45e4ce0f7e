/*
 * Checks where a page on an app's own server is sent: port 1 is mapped to port 2, path and query
 * kept, while an unmapped server or a referrer from either origin gives null.
 */
import { expect, test } from "vitest";
import { findPreviewedPage, shownServers } from "./preview-origins.ts";

test.each([
  ["http://localhost:1/paid?id=7", "https://pay.test/", "http://localhost:2/paid?id=7"],
  ["http://localhost:1/paid", "", "http://localhost:2/paid"],
  ["http://localhost:3/", "https://pay.test/", null],
  // An app may insist on its usual address.
  ["http://localhost:1/", "http://localhost:2/", null],
  ["http://localhost:1/next", "http://localhost:1/", null],
])("%s, to which %j leads, is shown at %j", (url, referrer, expected) => {
  shownServers.set("http://localhost:1", "http://localhost:2");
  expect(findPreviewedPage({ url, referrer })).toBe(expected);
});
