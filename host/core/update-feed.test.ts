/*
 * Runs the update feed with the real UpdateCheck against a local server that notes each requested
 * path and answers 503. Environment variables lead the feed to it.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { readUpdaterLogs } from "./diagnostics/debug/updater-logs.ts";
import { UpdateCheck } from "./update-check.ts";
import { startUpdateFeed, updateFeedConfig } from "./update-feed.ts";

const requests: string[] = [];
const service = createServer((request, response) => {
  requests.push(request.url ?? "");
  response.writeHead(503).end();
});

beforeAll(async () => {
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  const { port } = service.address() as AddressInfo;
  vi.stubEnv("MORVINT_UPDATES_URL", `http://127.0.0.1:${port}/`);
  vi.stubEnv("MORVINT_UPDATES_REPOSITORY", "maker/studio");
});
// Empties the array in place, since the server keeps writing to this same one.
afterEach(() => void requests.splice(0));
afterAll(() => {
  vi.unstubAllEnvs();
  service.close();
});

test("a build without an update service has no source, and only beta is beta", () => {
  expect(updateFeedConfig("beta", {})).toEqual({
    updateInterval: "60 minutes",
    updateSource: null,
    channel: "beta",
  });
  // Any channel name other than "beta" falls back to stable.
  expect(updateFeedConfig("nightly").channel).toBe("stable");
});

test("a failed check is kept for problem reports", async () => {
  const stop = startUpdateFeed(
    { enableAutoUpdate: true, releaseChannel: "stable" },
    new UpdateCheck("1.2.3"),
  );
  // The check runs unawaited, so the log is read again until the error has passed through onError
  // into it.
  await vi.waitFor(async () => expect(await readUpdaterLogs("linux")).toContain("status 503"));
  // One request only: the next would follow an hour later.
  expect(requests).toEqual([`/maker/studio/${process.platform}-${process.arch}/1.2.3`]);
  stop();
});

test("nothing is asked when the user wants no updates", () => {
  const client = { start: vi.fn(), stop: vi.fn() };
  startUpdateFeed({ enableAutoUpdate: false, releaseChannel: "stable" }, client)();
  expect(client.start).not.toHaveBeenCalled();
});
