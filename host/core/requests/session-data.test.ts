/*
 * Covers the clearing of one app's preview data together with the type checks' cache, using
 * temporary settings and a mocked browser side.
 */
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { getTypeScriptCachePath } from "../folders.ts";
import { temporarySettings } from "../settings/test-support/test-store.ts";
import { registerClearSessionDataHandler } from "./session-data.ts";

temporarySettings();

test("clears the preview's data and the type checks' cache, if there is one", async () => {
  const window = new TestWindow();
  const clear = vi.fn(async () => {});
  registerClearSessionDataHandler(clear);
  const request = () => window.request(systemContracts.clearSessionData, { appId: 7 });
  // No cache folder has been made yet, so this request shows that a missing one is no error.
  await request();
  mkdirSync(join(getTypeScriptCachePath(), "app"), { recursive: true });
  await request();
  expect(existsSync(getTypeScriptCachePath())).toBe(false);
  // Unlike trouble with the cache, a failure to clear the preview must reach the caller.
  clear.mockRejectedValueOnce(new Error("The browser is gone"));
  await expect(request()).rejects.toThrow("The browser is gone");
});
