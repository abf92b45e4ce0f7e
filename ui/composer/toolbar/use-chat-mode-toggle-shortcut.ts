import { chatModeSchema } from "#bridge/shared/settings/choices.ts";
import { isMacPlatform } from "#ui/kit/platform.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { commandModifier, useKeyboardShortcut } from "#ui/base/hooks/use-keyboard-shortcut.ts";

const modes = chatModeSchema.options;

/** Ctrl, or Cmd, with "." cycles the mode of a chat; without one, that of the home screen. */
export function useChatModeToggleShortcut(chatId: number | null) {
  const { settings, selectedMode, setChatMode } = useChatModeSelection(chatId);

  const toggleChatMode = () => {
    if (!settings) return;
    const next = modes[modes.indexOf(selectedMode) + 1] ?? "build";
    // The mutation shows its own failure.
    setChatMode(next).catch(() => {});
    getTelemetry().capture("chat:mode_toggle");
  };
  useKeyboardShortcut(".", commandModifier(), toggleChatMode);
  return { toggleChatMode, isMac: isMacPlatform() };
}
