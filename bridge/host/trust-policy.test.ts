/*
 * Checks which page URLs and frames may call the host. The policy lives in module state, so order
 * matters: the first test needs it unset, and the later ones set it themselves in "test" mode,
 * which allows replacement.
 */
import { expect, test } from "vitest";
import type { Frame, IpcRequestEvent, WindowEndpoint } from "#host/desktop/types.ts";
import {
  assertTrustedSender,
  configureTrustedRenderer,
  isTrustedRendererUrl,
} from "./trust-policy.ts";

const posixEntry = "file:///opt/studio/index.html";
const driveEntry = "file:///C:/studio/index.html";

/**
 * With one argument the sender is its own main frame; a second argument makes the two differ.
 */
const requestFrom = (senderFrame: Frame | null, mainFrame = senderFrame) =>
  ({ sender: { mainFrame } as WindowEndpoint, senderFrame }) satisfies IpcRequestEvent;

test("nothing is trusted before the first window", () => {
  expect(isTrustedRendererUrl(posixEntry)).toBe(false);
  expect(() => assertTrustedSender(requestFrom({ url: posixEntry, parent: null }))).toThrow(
    expect.objectContaining({ kind: "internal" }),
  );
});

test.each([
  [
    posixEntry,
    {
      trusted: [
        posixEntry,
        `${posixEntry}?x=1#y`,
        "file:///",
        "file:///chat",
        "file:///chat/",
        "file:///library/media",
        "file:///providers/openai",
        "file:///plugins/12",
      ],
      foreign: [
        "file:///chat/5",
        "file:///chat//",
        "file:///providers/",
        "file:///providers/a/b",
        "file:///plugins/abc",
        "file:///plugins/12/x",
        "file://server/opt/studio/index.html",
        "http://localhost:5173/chat",
        "https://example.com/",
        "about:blank",
        "",
      ],
    },
  ],
  [
    driveEntry,
    {
      trusted: [driveEntry, "file:///c:/chat", "file:///C:/chat/"],
      foreign: ["file:///D:/chat", "file:///chat"],
    },
  ],
])("with the page at %s only that page and its routes are trusted", (entry, urls) => {
  configureTrustedRenderer({ packagedRendererUrl: entry }, "test");
  expect(urls.trusted.filter((url) => !isTrustedRendererUrl(url))).toEqual([]);
  expect(urls.foreign.filter(isTrustedRendererUrl)).toEqual([]);
});

test("the policy is set once, and only to a local file", () => {
  configureTrustedRenderer({ packagedRendererUrl: posixEntry }, "test");
  // Repeating the same path is accepted outside test mode too; only a different one throws, and it
  // leaves the earlier policy in force.
  configureTrustedRenderer({ packagedRendererUrl: posixEntry }, "production");
  expect(() => configureTrustedRenderer({ packagedRendererUrl: driveEntry }, "production")).toThrow(
    "The renderer trust policy cannot be reconfigured.",
  );
  expect(isTrustedRendererUrl(posixEntry)).toBe(true);
  // The URL is checked before the mode is considered, so even "test" refuses these.
  for (const packagedRendererUrl of ["http://localhost/", "file://server/index.html", "no url"])
    expect(() => configureTrustedRenderer({ packagedRendererUrl }, "test")).toThrow(
      "The packaged renderer URL must be a local file URL with an empty host.",
    );
});

test("only the main frame may call the host", () => {
  configureTrustedRenderer({ packagedRendererUrl: posixEntry }, "test");
  const page = { url: posixEntry, parent: null };
  expect(() => assertTrustedSender(requestFrom(page))).not.toThrow();
  // In turn: a nested frame showing the right URL, a request without a frame, and a main frame at
  // another address.
  for (const event of [
    requestFrom({ url: posixEntry, parent: page }, page),
    requestFrom(null, page),
    requestFrom({ url: "http://localhost:3000/", parent: null }),
  ])
    expect(() => assertTrustedSender(event)).toThrow(
      expect.objectContaining({
        kind: "validation",
        message: "IPC requests must originate from the trusted Morvint Studio renderer.",
      }),
    );
});
