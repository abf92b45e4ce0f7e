import { expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { registerOpenExternalUrl } from "./open-external-url.ts";

const steps: string[] = [];
/**
 * Set explicitly, because the default for `isEndToEndRun` depends on the environment and could
 * skip the opening.
 */
const options = {
  isEndToEndRun: false,
  site: "https://morvint.example",
  registerLinks: async () => void steps.push("links"),
};
registerOpenExternalUrl(() => ({ openExternal: async (url) => void steps.push(url) }), options);

const open = (url: string) => new TestWindow().request(systemContracts.openExternalUrl, url);

// The second address ends in the site's name but has no dot before it, so it doesn't count as a
// subdomain and registers nothing.
test.each([
  ["https://example.com/a?b=c", ["https://example.com/a?b=c"]],
  ["https://notmorvint.example/", ["https://notmorvint.example/"]],
  // The site's links lead back to the instance that opened it.
  ["https://docs.morvint.example/login", ["links", "https://docs.morvint.example/login"]],
])("opens %s", async (url, expected) => {
  steps.length = 0;
  await open(url);
  expect(steps).toEqual(expected);
});

test("opens nothing but web links", async () => {
  steps.length = 0;
  await expect(open("")).rejects.toMatchObject({ kind: "external", message: "No URL provided." });
  // The check is anchored and case-sensitive: upper-case "HTTPS" and a leading space are refused
  // like the other schemes.
  for (const url of ["mailto:a@b.c", "file:///etc/passwd", "HTTPS://example.com", " https://a.b"])
    await expect(open(url)).rejects.toThrow(
      `[open-external-url] Error: Attempted to open invalid or non-http URL: ${url}`,
    );
  expect(steps).toEqual([]);
});
