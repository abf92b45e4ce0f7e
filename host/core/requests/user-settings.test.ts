import { expect, test, vi } from "vitest";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { VelkrinStudioError } from "#bridge/shared/errors.ts";
import { temporarySettings } from "../settings/test-support/test-store.ts";
import { readSettings } from "../settings/index.ts";
import { registerUserSettingsHandlers } from "./user-settings.ts";

temporarySettings();
const window = new TestWindow();
const { getUserSettings, setUserSettings, validateProviderApiKey, getTessorinBridgeStatus } =
  settingsContracts;

const bridge = {
  status: () => ({ running: true, extensionConnected: false, lastError: null }),
  sync: vi.fn(async () => {}),
};
registerUserSettingsHandlers({
  tessorinBridge: bridge,
  validateProviderApiKey: async ({ apiKey }) => {
    if (apiKey !== "good") throw new VelkrinStudioError("The key was refused.", "auth");
  },
});

test("a window changes settings and reads the whole record back", async () => {
  const changed = await window.request(setUserSettings, {
    zoomLevel: "110",
    githubAccessToken: { value: "token" },
  });
  expect(changed).toMatchObject({ zoomLevel: "110", githubAccessToken: { value: "token" } });
  expect(changed.blockUnsafeNpmPackages).toBe(true);
  expect(readSettings()).not.toHaveProperty("blockUnsafeNpmPackages");
  await window.request(setUserSettings, { githubAccessToken: undefined });
  const settings = await window.request(getUserSettings, undefined);
  expect(settings.zoomLevel).toBe("110");
  expect(settings).not.toHaveProperty("githubAccessToken");
  expect(bridge.sync).not.toHaveBeenCalled();
});

test("an invalid change is refused whole", async () => {
  await window.request(setUserSettings, { zoomLevel: "110" });
  const invalid = { zoomLevel: "125", maxToolCallSteps: 801 } as const;
  await expect(window.request(setUserSettings, invalid)).rejects.toMatchObject({
    kind: "validation",
  });
  expect(readSettings().zoomLevel).toBe("110");
});

test.each([
  [false, false],
  [true, true],
])("switching the browser bridge to %s takes effect before the answer", async (value, enabled) => {
  await window.request(setUserSettings, { enableBrowserTessorinBridge: value });
  expect(bridge.sync).toHaveBeenLastCalledWith(enabled);
});

test("services of other subsystems answer the remaining requests", async () => {
  expect(await window.request(getTessorinBridgeStatus, undefined)).toEqual(bridge.status());
  const check = (apiKey: string) =>
    window.request(validateProviderApiKey, { provider: "google", apiKey });
  expect(await check("good")).toEqual({ ok: true });
  await expect(check("bad")).rejects.toMatchObject({
    kind: "auth",
    message: "The key was refused.",
  });
});
