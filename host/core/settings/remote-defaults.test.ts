import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, test } from "vitest";
import { defaultUserSettings } from "#bridge/shared/settings-record.ts";
import { RemoteDefaults } from "./remote-defaults.ts";

const settings = defaultUserSettings("id");
const minutes = 60_000;

let server: Server | undefined;
afterEach(() => {
  server?.closeAllConnections();
  server?.close();
});

/** The maker's service on this machine, and a clock that only the test moves. */
async function startService(answer: RequestListener) {
  const service = { requests: 0, now: Date.parse("2030-01-01T00:00:00Z") };
  server = createServer((request, response) => {
    service.requests += 1;
    answer(request, response);
  }).listen(0, "127.0.0.1");
  await new Promise((resolve) => server?.once("listening", resolve));
  const { port } = server.address() as AddressInfo;
  const remote = new RemoteDefaults({
    address: () => `http://127.0.0.1:${port}/v1/desktop-config`,
    now: () => service.now,
  });
  return { service, remote };
}

const config = (record: unknown): RequestListener => {
  return (_request, response) => response.end(JSON.stringify(record));
};

test("the remote default counts only where the user never chose", async () => {
  const { service, remote } = await startService(
    config({ version: "3", defaults: { blockUnsafeNpmPackages: false, more: 1 } }),
  );
  const chosen = { ...settings, blockUnsafeNpmPackages: true };
  expect(await remote.applyTo(() => chosen)).toEqual(chosen);
  expect(service.requests).toBe(0);

  const both = await Promise.all([remote.applyTo(() => settings), remote.applyTo(() => settings)]);
  for (const one of both) expect(one.blockUnsafeNpmPackages).toBe(false);
  expect(service.requests).toBe(1);
  expect(settings).not.toHaveProperty("blockUnsafeNpmPackages");

  service.now += 5 * minutes - 1;
  await remote.fetch();
  expect(service.requests).toBe(1);
  service.now += 1;
  await remote.fetch();
  expect(service.requests).toBe(2);
});

test("changes that are made during the request stay", async () => {
  const { remote } = await startService(config({}));
  let stored = settings;
  const applied = remote.applyTo(() => stored);
  stored = { ...settings, zoomLevel: "125" };
  expect((await applied).zoomLevel).toBe("125");
});

test("a record is used again until it expires", async () => {
  const { service, remote } = await startService(config({ expiresAt: "2030-01-01T01:00:00Z" }));
  await remote.fetch();
  service.now += 59 * minutes;
  await remote.fetch();
  expect(service.requests).toBe(1);
  service.now += minutes;
  // The answer's time is over: whoever asks gets it, and the next one asks again.
  expect(await remote.fetch()).toMatchObject({ expiresAt: "2030-01-01T01:00:00Z" });
  await remote.fetch();
  expect(service.requests).toBe(3);
});

test.each<[string, RequestListener]>([
  ["an error status", (_request, response) => response.writeHead(500).end()],
  ["no JSON", (_request, response) => response.end("<html>")],
  ["a date that is none", config({ expiresAt: "tomorrow" })],
  ["a closed connection", (request) => request.socket.destroy()],
])("%s means the safe default, and half a minute of rest", async (_, answer) => {
  const { service, remote } = await startService(answer);
  expect((await remote.applyTo(() => settings)).blockUnsafeNpmPackages).toBe(true);
  service.now += 29_000;
  await remote.fetch();
  expect(service.requests).toBe(1);
  service.now += 1_000;
  await remote.fetch();
  expect(service.requests).toBe(2);
});
