/*
 * Checks the child window decision against one request that is allowed as it stands. A row changes
 * at most one field of it, so that a refusal can be put down to that field.
 */
import { expect, test } from "vitest";
import { pageOrigin } from "#host/desktop/server/access.ts";
import { decideChildWindowOpen } from "./child-window-policy.ts";

const popup = {
  url: "https://example.com/",
  frameName: "_blank",
  features: "",
  referrer: "http://localhost:3000/",
};
const makerSites = ["https://maker.example"];

// The row with " _TOP " covers both trimming and letter case. `preload=no` is refused although it
// says no, since the name alone decides there.
test.each([
  ["a plain popup of the preview", {}, true],
  ["harmless features", { features: "width=300,nodeIntegration=no,sandbox" }, true],
  ["an empty window, for a printout", { url: "about:blank" }, true],
  ["a file that the app has made", { url: "blob:http://localhost:3000/5f0c" }, true],
  ["the opener's own frame", { frameName: " _TOP " }, false],
  ["a name with a line break", { frameName: "a\nb" }, false],
  ["a local file", { url: "file:///etc/passwd" }, false],
  ["a script URL", { url: "javascript:alert(1)" }, false],
  ["the product page as opener", { referrer: `${pageOrigin}/chat?id=5` }, false],
  ["no referrer", { referrer: "" }, false],
  ["a page of the maker", { referrer: "https://maker.example/docs" }, false],
  ["sandbox off", { features: "sandbox=0" }, false],
  ["an unknown word for isolation", { features: "contextIsolation=perhaps" }, false],
  ["embedded views", { features: "webviewTag" }, false],
  ["a script of its own", { features: "preload=no" }, false],
])("%s", (_, request, allowed) => {
  expect(decideChildWindowOpen({ ...popup, ...request }, makerSites)).toBe(allowed);
});
