import { beforeEach, expect, onTestFinished, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { defaultUserSettings, type UserSettings } from "#bridge/shared/settings-record.ts";
import { queryClient } from "../query-client.ts";
import { TestHost } from "../test-support/test-host.ts";
import { renderHookInWindow } from "../test-support/with-toasts.tsx";
import { followOtherWindows, useSettings } from "./use-settings.ts";

let settings: UserSettings;

beforeEach(() => {
  const host = new TestHost();
  settings = defaultUserSettings("");
  host.answer(settingsContracts.getUserSettings, () => settings);
  host.answer(
    settingsContracts.setUserSettings,
    (changes) => (settings = { ...settings, ...changes }),
  );
  host.answer(miscContracts.getEnvVars, () => ({}));
});

test("windows tell each other that the settings have changed", async () => {
  const { last } = await renderHookInWindow(useSettings);
  onTestFinished(followOtherWindows(queryClient));
  const other = new BroadcastChannel("settings");
  onTestFinished(() => other.close());
  const heard: unknown[] = [];
  other.addEventListener("message", ({ data }) => heard.push(data));

  await last.current.updateSettings({ zoomLevel: "110" });
  await expect.poll(() => heard).toHaveLength(1);
  settings = { ...settings, zoomLevel: "125" };
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel takes none
  other.postMessage("changed");
  await expect.poll(() => last.current.settings?.zoomLevel).toBe("125");
});

test("changes that follow each other quickly all count", async () => {
  const { last } = await renderHookInWindow(useSettings);
  const add = (name: string) =>
    last.current.changeSettings(({ autoModelCandidates = [] }) => ({
      autoModelCandidates: [...autoModelCandidates, { provider: "openai", name }],
    }));
  await Promise.all([add("a"), add("b")]);
  expect(settings.autoModelCandidates?.map(({ name }) => name)).toEqual(["a", "b"]);
});
