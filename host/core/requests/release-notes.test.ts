/*
 * Checks the release note request against a small local web server that logs what it is asked. The
 * server answers 200, 500 or, for unlisted paths, 404, and only the first may count as a note. It
 * is shut down within the test to bring about a network failure as well.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { registerReleaseNoteHandlers } from "./release-notes.ts";

const window = new TestWindow();
const requests: string[] = [];
const statuses: Record<string, number> = {
  "/docs/releases/1.2.3": 200,
  "/docs/releases/1.2.5": 500,
};
const site = createServer((request, response) => {
  requests.push(`${request.method} ${request.url}`);
  response.writeHead(statuses[request.url ?? ""] ?? 404).end();
});

let address: string;
beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the address is known only after listening.
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  // The mode is given because "test" would answer without sending a request.
  registerReleaseNoteHandlers({ mode: "production", site: address });
});
afterAll(() => void site.close());

const ask = (version: string) => window.request(systemContracts.doesReleaseNoteExist, { version });

test("only a page that answers counts as a release note", async () => {
  const url = `${address}/docs/releases/1.2.3`;
  expect(await ask("1.2.3")).toEqual({ exists: true, url });
  expect(await ask("1.2.4")).toEqual({ exists: false });
  expect(await ask("1.2.5")).toEqual({ exists: false });
  await expect(ask("")).rejects.toThrow("Invalid version provided");
  // Three requests for four questions: the empty version is refused before anything is sent.
  expect(requests).toEqual([3, 4, 5].map((patch) => `HEAD /docs/releases/1.2.${patch}`));
  // Connections kept alive by earlier requests would otherwise hold up the callback of `close`.
  site.closeAllConnections();
  await new Promise((resolve) => site.close(resolve));
  expect(await ask("1.2.3")).toEqual({ exists: false });
});
