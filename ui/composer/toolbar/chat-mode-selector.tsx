import { useStore } from "jotai";
import { ChevronDown, Hammer, InfinityIcon, Lightbulb, MessageCircle } from "lucide-react";
import { toast } from "sonner";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { Button } from "#ui/kit/button.tsx";
import { Menu, MenuRadioGroup, MenuRadioItem } from "#ui/kit/menu.tsx";
import { isMacPlatform } from "#ui/kit/platform.ts";
import { Toast } from "#ui/kit/toast.tsx";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { hasManuallySelectedChatModeAtom } from "#ui/base/state/composer.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

const modes = {
  "local-agent": {
    label: "Agent",
    title: "Agent v2",
    description: "Better at bigger tasks and debugging",
    Icon: InfinityIcon,
    tint: "",
  },
  plan: {
    label: "Plan",
    title: "Plan",
    description: "Design before you build",
    Icon: Lightbulb,
    tint: "text-hue-sky hover:text-hue-sky",
  },
  build: {
    label: "Build",
    title: "Build",
    description: "Generate and edit code",
    Icon: Hammer,
    tint: "",
  },
  ask: {
    label: "Ask",
    title: "Ask",
    description: "Ask questions about the app",
    Icon: MessageCircle,
    tint: "text-hue-purple hover:text-hue-purple",
  },
} satisfies Record<ChatMode, unknown>;

const tipDurationMs = 8000;
const testTipDurationMs = 50;

/** Chooses the mode of a chat; without a chat, the mode in which a new one starts. */
export function ChatModeSelector({ chatId }: { chatId: number | null }) {
  const store = useStore();
  const { settings, updateSettings } = useSettings();
  const { selectedMode, setChatMode } = useChatModeSelection(chatId);
  const { label, Icon, tint } = modes[selectedMode];

  const showAgentTip = () => {
    const hideForGood = () => updateSettings({ hideLocalAgentNewChatToast: true }).catch(() => {});
    toast.custom(
      (id) => <AgentModeTipToast toastId={id} onNeverShowAgain={() => void hideForGood()} />,
      { duration: settings?.isTestMode ? testTipDurationMs : tipDurationMs },
    );
  };

  const choose = (mode: ChatMode) => {
    if (chatId === null) store.set(hasManuallySelectedChatModeAtom, true);
    // A failure has been shown to the user.
    setChatMode(mode).catch(() => {});
    const hasMessages = chatId !== null && store.get(chatMessagesAtom).get(chatId)?.length;
    const switchesToAgent = mode === "local-agent" && mode !== selectedMode;
    if (switchesToAgent && hasMessages && !settings?.hideLocalAgentNewChatToast) showAgentTip();
  };

  return (
    <Menu
      trigger={
        <ToolbarButton
          data-testid="chat-mode-selector"
          aria-label={`Chat mode: ${label}`}
          tooltip={`Open mode menu (${isMacPlatform() ? "⌘" : "Ctrl"} + . to toggle)`}
          className={tint}
        >
          <Icon />
          <span className="@max-sm:hidden">{label}</span>
          <ChevronDown className="icon-12" />
        </ToolbarButton>
      }
    >
      <MenuRadioGroup value={selectedMode} onValueChange={choose}>
        {Object.entries(modes).map(([value, mode]) => (
          <MenuRadioItem
            key={value}
            value={value}
            icon={<mode.Icon className={mode.tint} />}
            description={mode.description}
          >
            {mode.title}
          </MenuRadioItem>
        ))}
      </MenuRadioGroup>
    </Menu>
  );
}

interface AgentModeTipToastProps {
  toastId: string | number;
  onNeverShowAgain: () => void;
}

function AgentModeTipToast({ toastId, onNeverShowAgain }: AgentModeTipToastProps) {
  const { t } = useTranslator("chat");
  return (
    <Toast title={t("agentModeActivated")} onClose={() => toast.dismiss(toastId)}>
      <p className="text-2">
        <b className="font-semibold">Tip: Create a new chat</b> to give the agent a clean context
        for better results.
      </p>
      <Button
        size="sm"
        variant="ghost"
        className="mt-1 -ml-2"
        onClick={() => {
          onNeverShowAgain();
          toast.dismiss(toastId);
        }}
      >
        {t("neverShowAgain")}
      </Button>
    </Toast>
  );
}
