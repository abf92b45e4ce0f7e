/*
 * Checks which addresses become those of the packaged page and which stay as they are.
 */
import { expect, test } from "vitest";
import { createToPackagedUrl } from "./trusted-url.ts";

const packagedUrl = "file:///opt/studio/ui/index.html";
const toPackagedUrl = createToPackagedUrl(packagedUrl);

// The root and the entry's file name both lead to the packaged page, and other paths are kept.
// Another port or scheme makes another origin, so such an address comes back unchanged.
test.each([
  ["http://morvint-studio.localhost/", packagedUrl],
  ["http://morvint-studio.localhost/index.html?a=1#b", `${packagedUrl}?a=1#b`],
  ["http://morvint-studio.localhost/chat?id=5", "file:///chat?id=5"],
  ["http://morvint-studio.localhost:8080/chat", "http://morvint-studio.localhost:8080/chat"],
  ["https://morvint-studio.localhost/", "https://morvint-studio.localhost/"],
  ["http://localhost:3000/", "http://localhost:3000/"],
  ["file:///opt/studio/ui/index.html", "about:blank"],
  ["", ""],
])("%s is known as %s", (url, known) => {
  expect(toPackagedUrl(url)).toBe(known);
});

// `/C:` is taken from the packaged path and put before `/chat`.
test("routes are on the drive of the packaged page", () => {
  const onDrive = createToPackagedUrl("file:///C:/Studio/index.html");
  expect(onDrive("http://morvint-studio.localhost/chat")).toBe("file:///C:/chat");
  expect(onDrive("http://morvint-studio.localhost/")).toBe("file:///C:/Studio/index.html");
});
