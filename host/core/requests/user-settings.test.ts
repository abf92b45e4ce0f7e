/*
 * Sends settings requests from a `TestWindow` through the registered handlers and compares the
 * answers with what `readSettings` finds stored. The bridge and the key check are fakes, so the
 * tests see just what the handlers pass to them. `bridge.sync` is one mock for all tests and
 * nothing here clears it, so the first test can claim that it was not called only while it runs
 * before those that switch the bridge.
 */
import { expect, test, vi } from "vitest";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { VelkrinStudioError } from "#bridge/shared/errors.ts";
import { temporarySettings } from "../settings/test-support/test-store.ts";
import { readSettings } from "../settings/index.ts";
import { registerUserSettingsHandlers } from "./user-settings.ts";

temporarySettings();
const window = new TestWindow();
const {
  getUserSettings,
  setUserSettings,
  revealProviderSetting,
  validateProviderApiKey,
  getTessorinBridgeStatus,
} = settingsContracts;

const bridge = {
  status: () => ({ running: true, extensionConnected: false, lastError: null }),
  sync: vi.fn(async () => {}),
};
registerUserSettingsHandlers({
  tessorinBridge: bridge,
  validateProviderApiKey: async ({ apiKey }) => {
    // Any key but "good" fails with the kind "auth", which the last test expects to reach the
    // window unchanged.
    if (apiKey !== "good") throw new VelkrinStudioError("The key was refused.", "auth");
  },
});

test("a window changes settings and reads the whole record back", async () => {
  const changed = await window.request(setUserSettings, {
    zoomLevel: "110",
    githubAccessToken: { value: "token" },
  });
  expect(changed.zoomLevel).toBe("110");
  expect(readSettings().githubAccessToken?.value).toBe("token");
  // Nobody has set this value, and the next line shows that it isn't stored: it is filled in for
  // the answer alone.
  expect(changed.blockUnsafeNpmPackages).toBe(true);
  expect(readSettings()).not.toHaveProperty("blockUnsafeNpmPackages");
  // An explicit `undefined` removes the stored token, while `zoomLevel`, which this update leaves
  // out, stays.
  await window.request(setUserSettings, { githubAccessToken: undefined });
  const settings = await window.request(getUserSettings, undefined);
  expect(settings.zoomLevel).toBe("110");
  expect(settings).not.toHaveProperty("githubAccessToken");
  expect(bridge.sync).not.toHaveBeenCalled();
});

test("a window sees secrets masked, and keeps those that it sends back like that", async () => {
  const token = { value: "a-long-access-token" };
  const providerSettings = {
    openai: { apiKey: { value: "sk-first-0123" } },
    google: { apiKey: { value: "short" } },
    vertex: { projectId: "p", serviceAccountKey: { value: '{"private_key":"pem"}' } },
  };
  await window.request(setUserSettings, { neon: { accessToken: token }, providerSettings });
  const seen = await window.request(getUserSettings, undefined);
  expect(seen.neon?.accessToken).toEqual({ value: "••••••••", isMasked: true });
  // The 13-character API key shows its first and last four characters. The 5-character one shows
  // none, and neither does the service account key, although it is longer.
  expect(seen.providerSettings).toMatchObject({
    openai: { apiKey: { value: "sk-f••••••••0123" } },
    google: { apiKey: { value: "••••••••" } },
    vertex: { projectId: "p", serviceAccountKey: { value: "••••••••" } },
  });

  // Only the openai key is new. The others go back with their masks, which must resolve to the
  // stored secrets and not overwrite them.
  const changed = { ...seen.providerSettings, openai: { apiKey: { value: "sk-second" } } };
  const before = readSettings();
  await window.request(setUserSettings, { providerSettings: changed, neon: seen.neon });
  const { openai, ...others } = readSettings().providerSettings;
  expect(openai?.apiKey?.value).toBe("sk-second");
  // With the old openai entry put back, the comparison covers all the other providers at once.
  expect({ ...others, openai: before.providerSettings.openai }).toEqual(before.providerSettings);
  expect(readSettings().neon).toEqual(before.neon);
  expect(await window.request(revealProviderSetting, { providerId: "google" })).toMatchObject(
    providerSettings.google,
  );
});

test("an invalid change is refused whole", async () => {
  await window.request(setUserSettings, { zoomLevel: "110" });
  // One refused value must keep the whole update from being stored, so the zoom level below is
  // still "110" and not "125".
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
  // The answer has arrived by now, so the call must have been made while the request was handled.
  expect(bridge.sync).toHaveBeenLastCalledWith(enabled);
});

test("services of other subsystems answer the remaining requests", async () => {
  expect(await window.request(getTessorinBridgeStatus, undefined)).toEqual(bridge.status());
  const check = (apiKey: string) =>
    window.request(validateProviderApiKey, { provider: "google", apiKey });
  expect(await check("good")).toEqual({ ok: true });
  const providerSettings = { google: { apiKey: { value: "good" } } };
  await window.request(setUserSettings, { providerSettings });
  // Without a key in the request the handler takes the stored one, "good"; the fake would refuse
  // an empty string.
  expect(await window.request(validateProviderApiKey, { provider: "google" })).toEqual({
    ok: true,
  });
  await expect(check("bad")).rejects.toMatchObject({
    kind: "auth",
    message: "The key was refused.",
  });
});
