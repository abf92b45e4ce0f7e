import { beforeEach, expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { defaultUserSettings, type UserSettings } from "#bridge/shared/settings-record.ts";
import { TestHost } from "../test-support/test-host.ts";
import { renderInWindow } from "../test-support/test-window.tsx";
import { renderHookInWindow } from "../test-support/with-toasts.tsx";
import { queryClient } from "../query-client.ts";
import { useSettings } from "./use-settings.ts";

let settings: UserSettings;
/** When the host writes them. */
let written: Promise<void> | undefined;

beforeEach(() => {
  const host = new TestHost();
  settings = defaultUserSettings("");
  host.answer(settingsContracts.getUserSettings, () => settings);
  written = undefined;
  host.answer(settingsContracts.setUserSettings, async (changes) => {
    await written;
    return (settings = { ...settings, ...changes });
  });
  host.answer(miscContracts.getEnvVars, () => ({}));
});

test("quick changes all count, also from two windows", async () => {
  async function openWindow() {
    const last = {} as { current: ReturnType<typeof useSettings> };
    await renderInWindow(() => {
      last.current = useSettings();
      return null;
    });
    return last;
  }
  const [first, second] = [await openWindow(), await openWindow()];
  const add = (last: typeof first, name: string) =>
    last.current.changeSettings(({ autoModelCandidates = [] }) => ({
      autoModelCandidates: [...autoModelCandidates, { provider: "openai", name }],
    }));
  await Promise.all([add(first, "a"), add(first, "b"), add(second, "c")]);
  expect(settings.autoModelCandidates?.map(({ name }) => name)).toEqual(["a", "b", "c"]);
});

test("a switch shows at once what was chosen, so that a second press switches it back", async () => {
  const { last } = await renderHookInWindow(useSettings);
  await expect.poll(() => last.current.settings).not.toBeNull();
  const { promise, resolve: answer } = Promise.withResolvers<void>();
  written = promise;
  const isOn = () => last.current.settings?.enableAutoUpdate;
  const presses: Promise<unknown>[] = [];
  for (const expected of [false, true, false]) {
    presses.push(last.current.updateSettings({ enableAutoUpdate: !isOn() }));
    await expect.poll(isOn).toBe(expected);
  }
  answer();
  await Promise.all(presses);
  expect([isOn(), settings.enableAutoUpdate]).toEqual([false, false]);
});

test("a switch that could not be stored goes back", async () => {
  const { last } = await renderHookInWindow(useSettings);
  await expect.poll(() => last.current.settings).not.toBeNull();
  const { promise, reject } = Promise.withResolvers<void>();
  written = promise;
  const isOn = () => last.current.settings?.enableAutoUpdate;
  const press = last.current.updateSettings({ enableAutoUpdate: false });
  await expect.poll(isOn).toBe(false);
  reject(new Error("The disk is full"));
  await expect(press).rejects.toThrow("The disk is full");
  await expect.poll(isOn).toBe(true);
});

test("what could not be read is read again for the next view, and all of them show it", async () => {
  const host = new TestHost();
  let failure: Error | undefined = new Error("The file is locked");
  host.answer(miscContracts.getEnvVars, () => ({ OPENAI_API_KEY: "set" }));
  host.answer(settingsContracts.getUserSettings, () => {
    if (failure) throw failure;
    return settings;
  });
  const { last } = await renderHookInWindow(useSettings);
  await expect.poll(() => last.current.error?.message).toContain("locked");
  expect(last.current).toMatchObject({ settings: null, loading: false });

  failure = undefined;
  const later = {} as typeof last;
  await renderInWindow(
    () => {
      later.current = useSettings();
      return null;
    },
    { queryClient },
  );
  await expect.poll(() => later.current.settings).toEqual(settings);
  expect(last.current).toBe(later.current);
  expect(last.current).toMatchObject({ error: null, envVars: { OPENAI_API_KEY: "set" } });
});
