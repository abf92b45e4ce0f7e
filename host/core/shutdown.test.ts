import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createQuitCleanupHandler, findDeepLinkArgument, QuitRelaunchRequest } from "./shutdown.ts";

describe("a quit with clean-up", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  const start = (cleanup: () => Promise<void>) => {
    const quit = vi.fn();
    const held = vi.fn();
    const handler = createQuitCleanupHandler({ quit, cleanup });
    handler({ preventDefault: held });
    return { quit, held, again: () => handler({ preventDefault: held }) };
  };

  test("is held while the clean-up runs and goes on once", async () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    const { quit, held, again } = start(() => promise);
    again();
    expect([held.mock.calls.length, quit.mock.calls.length]).toEqual([2, 0]);
    resolve();
    await vi.advanceTimersByTimeAsync(5_000);
    again();
    expect([held.mock.calls.length, quit.mock.calls.length]).toEqual([2, 1]);
  });

  test("goes on at once after a failure, and after two seconds of silence", async () => {
    const failed = start(() => Promise.reject(new Error("stuck")));
    await vi.advanceTimersByTimeAsync(0);
    expect(failed.quit).toHaveBeenCalledOnce();
    const silent = start(() => new Promise(() => {}));
    await vi.advanceTimersByTimeAsync(1_999);
    expect(silent.quit).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(silent.quit).toHaveBeenCalledOnce();
  });
});

test("a reopen during the quit becomes one relaunch, with a window and only the new link", () => {
  const request = new QuitRelaunchRequest();
  const currentArgs = ["--background", "--other", "morvint://old"];
  expect(request.request({})).toBe(true);
  expect(request.request({ deepLinkUrl: "morvint://new" })).toBe(false);
  expect(request.request({ deepLinkUrl: "morvint://newer" })).toBe(false);
  expect(request.takeArguments(currentArgs)).toEqual(["--other", "morvint://new"]);
  expect(request.takeArguments(currentArgs)).toBeNull();
});

test("links are told from other arguments by their scheme, in any case", () => {
  expect(findDeepLinkArgument(["--background", "velkrinStudio://chat/1"])).toBe(
    "velkrinStudio://chat/1",
  );
  expect(findDeepLinkArgument(["morvintstudio://add-prompt"])).toBeDefined();
  expect(findDeepLinkArgument(["https://x.test"])).toBeUndefined();
});
