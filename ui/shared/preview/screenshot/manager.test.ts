/*
 * Drives the captures of app 1 on a fake clock and against a fake host. The tests send page events
 * by hand, move the clock past the settle wait, answer what the manager posted to the frame, and
 * read what reached the host. The order matters, because a response counts only while its own
 * request is open.
 */
import { QueryClient } from "@tanstack/react-query";
import { beforeEach, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { ScreenshotManager } from "./manager.ts";

let host: TestHost;
let manager: ScreenshotManager;
/** The ids of the captures that the page was asked for. */
let asked: string[];

beforeEach(() => {
  vi.useFakeTimers();
  host = new TestHost();
  host.answer(appContracts.getCurrentCommitHash, () => ({ commitHash: "abc" }));
  // With no stored screenshot, a page that loads while nothing is being captured asks for a
  // capture by itself.
  host.answer(appContracts.listAppScreenshots, () => ({ screenshots: [] }));
  host.answer(gitContracts.getUncommittedFiles, () => []);
  host.accept(appContracts.saveAppScreenshot);
  asked = [];
  manager = new ScreenshotManager({
    frames: {
      post(_, message) {
        if ("requestId" in message) asked.push(message.requestId);
      },
    },
    queryClient: new QueryClient(),
  });
  // Vitest runs the returned function after each test, which gives the real clock back.
  return () => vi.useRealTimers();
});

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const send = (type: "IFRAME_LOADED" | "SELECTOR_READY" | "PAGE_GONE") => manager.send(1, { type });
const respond = (index: number, ok = true) =>
  manager.send(1, {
    type: "RESPONSE",
    requestId: asked[index] ?? "",
    ok,
    dataUrl: `picture ${index}`,
  });
const saved = async () => {
  // Even 0 ms lets waiting promises run, so the save has reached the host before it is read.
  await pass(0);
  return host.take(appContracts.saveAppScreenshot);
};

test("waits for a frame, then for 3 s after its newest load", async () => {
  manager.requestCapture(1, "stream");
  send("IFRAME_LOADED");
  send("PAGE_GONE");
  await pass(10_000);
  send("IFRAME_LOADED");
  await pass(2000);
  send("IFRAME_LOADED");
  await pass(2000);
  // A request during the settle wait changes only the source and does not restart the wait: 2000 +
  // 999 ms is still too early, and 1 ms more completes the 3000.
  manager.requestCapture(1, "commit");
  await pass(999);
  expect(asked).toHaveLength(0);
  await pass(1);
  respond(0);
  await pass(10_000);
  expect(await saved()).toEqual([{ appId: 1, commitHash: "abc", dataUrl: "picture 0" }]);
  expect(asked).toHaveLength(1);
});

test("requests during a capture make one more, also when it fails", async () => {
  send("IFRAME_LOADED");
  manager.requestCapture(1, "stream");
  await pass(3000);
  manager.requestCapture(1, "stream");
  // Both requests share one place in the queue, where "commit" replaces "stream", so the failed
  // response leads to one further capture and not two.
  manager.requestCapture(1, "commit");
  respond(0, false);
  await pass(3000);
  respond(1);
  await pass(10_000);
  expect(await saved()).toMatchObject([{ dataUrl: "picture 1" }]);
  expect(asked).toHaveLength(2);
});

test("the picture of a page that is replaced meanwhile, or still blank, is not saved", async () => {
  send("IFRAME_LOADED");
  manager.requestCapture(1, "stream");
  await pass(3000);
  send("PAGE_GONE");
  // The capture went back to "pending" when the page left, so this answer matches no open request
  // and is dropped.
  respond(0);
  send("IFRAME_LOADED");
  await pass(3000);
  respond(1);
  expect(await saved()).toMatchObject([{ dataUrl: "picture 1" }]);
});

test("the picture of uncommitted work does not replace that of the last commit", async () => {
  host.answer(gitContracts.getUncommittedFiles, () => [
    { path: "a.ts", status: "added" as const, additions: 1, deletions: 0 },
  ]);
  send("IFRAME_LOADED");
  manager.requestCapture(1, "stream");
  await pass(3000);
  respond(0);
  expect(await saved()).toMatchObject([{ commitHash: "0".repeat(40) }]);
});

test.each(["IFRAME_LOADED", "SELECTOR_READY"] as const)(
  "an app that has no picture gets one of its first page, after %s",
  async (type) => {
    send(type);
    await pass(3000);
    respond(0);
    expect(await saved()).toMatchObject([{ dataUrl: "picture 0" }]);
    // Once a picture is stored, the same event starts no second capture.
    host.answer(appContracts.listAppScreenshots, () => ({
      screenshots: [{ commitHash: "abc", url: "" }],
    }));
    send(type);
    await pass(3000);
    expect(asked).toHaveLength(1);
  },
);

test("an app without a commit gets no picture", async () => {
  host.answer(appContracts.getCurrentCommitHash, () => ({ commitHash: null }));
  send("IFRAME_LOADED");
  await pass(3000);
  // The null hash ends the capture before anything is posted to the page.
  expect(asked).toEqual([]);
});
