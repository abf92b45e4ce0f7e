/*
 * Writes "local-agent" over a stored chat mode of "build" when that is the effective default and a
 * provider is set up. The condition is worked out on each render, and an effect acts when it
 * becomes true.
 */
import { useAtomValue } from "jotai";
import { useEffect, useRef } from "react";
import { getEffectiveDefaultChatMode } from "#bridge/shared/settings-record.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { homeChatModeAtom } from "#ui/base/state/composer.ts";

/** Moves on to agent mode once a model is set up, unless the user has chosen another mode. */
export function useAutomaticChatMode(): void {
  const { settings, updateSettings } = useSettings();
  const providers = useLanguageModelProviders();
  const isChosenByHand = useAtomValue(homeChatModeAtom) !== null;
  // A ref, because it has to block a second update while one is running without causing a render.
  const isSwitching = useRef(false);

  // Stays false while the settings are absent or the providers are loading, so nothing is written
  // on half the facts.
  const mustSwitch =
    settings?.selectedChatMode === "build" &&
    getEffectiveDefaultChatMode(settings) === "local-agent" &&
    !isChosenByHand &&
    !providers.isLoading &&
    providers.isAnyProviderSetup();

  useEffect(() => {
    if (!mustSwitch || isSwitching.current) return;
    isSwitching.current = true;
    updateSettings({ selectedChatMode: "local-agent" })
      .catch((error: unknown) => console.warn("Failed to sync the default chat mode", error))
      .finally(() => (isSwitching.current = false));
  }, [mustSwitch, updateSettings]);
}
