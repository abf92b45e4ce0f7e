/*
 * Renders a small component that runs `useAutomaticChatMode` and shows the selected mode, with a
 * fake host that answers for settings, environment variables and providers. Each case starts in
 * "build" unless it says otherwise. The test checks both the mode on the screen and the writes
 * that reached the host, since a needless write would not show on the screen.
 */
import { expect, test, vi } from "vitest";
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { settingsContracts } from "#bridge/contracts/settings.ts";
import { defaultUserSettings, type UserSettings } from "#bridge/shared/settings-record.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useAutomaticChatMode } from "#ui/shell/layout/automatic-chat-mode.ts";

const openRouter = { id: "openrouter", name: "OpenRouter", type: "cloud" } as const;

// Each row holds its name, the settings laid over the defaults, the provider's key and the mode
// expected at the end. With key "k" and no other change, "build" becomes "local-agent"; without a
// key it stays "build".
test.for<[string, Partial<UserSettings>, key: string | undefined, expected: string]>([
  ["a model is set up", {}, "k", "local-agent"],
  ["no model is set up", {}, undefined, "build"],
  ["the default is another mode", { defaultChatMode: "ask" }, "k", "build"],
  ["another mode is selected", { selectedChatMode: "plan" }, "k", "plan"],
])("when %s", async ([, given, key, expected]) => {
  const host = new TestHost();
  // Replaced at each write, so that a later read by the window gets the changed mode, as from a
  // real host.
  let settings: UserSettings = {
    ...defaultUserSettings("u1"),
    selectedChatMode: "build",
    ...given,
  };
  host.answer(settingsContracts.getUserSettings, () => settings);
  host.answer(
    settingsContracts.setUserSettings,
    (changes) => (settings = { ...settings, ...changes }),
  );
  host.answer(miscContracts.getEnvVars, () => ({ OPENROUTER_API_KEY: key }));
  host.answer(languageModelContracts.getProviders, () => [openRouter]);

  const { screen } = await renderInWindow(function Mode() {
    useAutomaticChatMode();
    const { settings: shown, loading } = useSettings();
    return <p>{loading ? "Loading" : `Mode: ${shown?.selectedChatMode}`}</p>;
  });
  // Where "build" stays, this text can show before the hook has decided, so it proves little
  // without the checks below.
  await expect.element(screen.getByText(`Mode: ${expected}`)).toBeVisible();
  // Nothing else happens once all is known.
  await vi.waitFor(() => expect(host.take(languageModelContracts.getProviders)).toHaveLength(1));
  const changes = host.take(settingsContracts.setUserSettings);
  // Just the first case may write, once and with the mode alone. The others must leave the
  // settings untouched.
  expect(changes).toEqual(expected === "local-agent" ? [{ selectedChatMode: expected }] : []);
});
