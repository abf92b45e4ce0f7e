/*
 * Shows the current mode on a toolbar button and lets the user switch it in a radio menu. The
 * modes table supplies the words, icon and tint to both. A choice goes to setChatMode, and a
 * switch to the agent in a chat that has messages also brings up a tip as a toast. That toast can
 * store a setting which choose checks before showing it again.
 */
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
import { useChatState } from "#ui/base/hooks/use-chat-state.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator, phrase } from "#ui/base/translations/translator.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

/**
 * The modes stand in the menu in the order of these keys. The satisfies clause makes a missing or
 * unknown mode a type error while the entries keep their own types. The phrases go through t at
 * render, as there is no translator when the module loads.
 */
const modes = {
  "local-agent": {
    label: phrase("chat:composer.toolbar.agent"),
    title: phrase("chat:composer.toolbar.agentV2"),
    description: phrase("chat:composer.toolbar.betterAtBiggerTasks"),
    Icon: InfinityIcon,
    tint: "",
  },
  plan: {
    label: phrase("chat:composer.toolbar.plan"),
    title: phrase("chat:composer.toolbar.plan"),
    description: phrase("chat:composer.toolbar.designBeforeBuild"),
    Icon: Lightbulb,
    tint: "text-hue-sky hover:text-hue-sky",
  },
  build: {
    label: phrase("chat:composer.toolbar.build"),
    title: phrase("chat:composer.toolbar.build"),
    description: phrase("chat:composer.toolbar.generateEditCode"),
    Icon: Hammer,
    tint: "",
  },
  ask: {
    label: phrase("chat:composer.toolbar.ask"),
    title: phrase("chat:composer.toolbar.ask"),
    description: phrase("chat:composer.toolbar.askQuestionsAboutApp"),
    Icon: MessageCircle,
    tint: "text-hue-purple hover:text-hue-purple",
  },
} satisfies Record<ChatMode, unknown>;

const tipDurationMs = 8000;
/**
 * Applies when the settings say test mode, so a toast does not linger over what a test does next.
 */
const testTipDurationMs = 50;

/** Chooses the mode of a chat; without a chat, the mode in which a new one starts. */
export function ChatModeSelector({ chatId }: { chatId: number | null }) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const { settings, updateSettings } = useSettings();
  const { selectedMode, setChatMode } = useChatModeSelection(chatId);
  const [isOpen, setOpen] = useChatState(chatId, () => false);
  const { label, Icon, tint } = modes[selectedMode];

  const showAgentTip = () => {
    // The rejection is caught here because the toast does not wait for the result, and it would
    // otherwise surface as an unhandled one.
    const hideForGood = () => updateSettings({ hideLocalAgentNewChatToast: true }).catch(() => {});
    toast.custom(
      (id) => <AgentModeTipToast toastId={id} onNeverShowAgain={() => void hideForGood()} />,
      { duration: settings?.isTestMode ? testTipDurationMs : tipDurationMs },
    );
  };

  const choose = (mode: ChatMode) => {
    // A failure has been shown to the user.
    setChatMode(mode).catch(() => {});
    // Read from the store at the moment of choice, without a subscription, so new messages do not
    // render the selector again through this atom. No chat, an unknown chat and an empty one all
    // give a falsy value.
    const hasMessages = chatId !== null && store.get(chatMessagesAtom).get(chatId)?.length;
    // selectedMode is still the value of this render, from before the call above, so it tells the
    // old mode. Going from "build" to "local-agent" in a chat with three messages can show the
    // tip; choosing "local-agent" again does not.
    const switchesToAgent = mode === "local-agent" && mode !== selectedMode;
    if (switchesToAgent && hasMessages && !settings?.hideLocalAgentNewChatToast) showAgentTip();
  };

  return (
    <Menu
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        <ToolbarButton
          data-testid="chat-mode-selector"
          aria-label={t("composer.toolbar.chatMode", { label })}
          tooltip={t("composer.toolbar.openModeMenu", { key: isMacPlatform() ? "⌘" : "Ctrl" })}
          className={tint}
        >
          <Icon />
          <span className="@max-sm:hidden">{t(label)}</span>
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
            description={t(mode.description)}
          >
            {t(mode.title)}
          </MenuRadioItem>
        ))}
      </MenuRadioGroup>
    </Menu>
  );
}

interface AgentModeTipToastProps {
  toastId: string | number;
  /**
   * Called only by the button; closing the toast by its own control leaves the setting alone, so
   * the tip can come back.
   */
  onNeverShowAgain: () => void;
}

function AgentModeTipToast({ toastId, onNeverShowAgain }: AgentModeTipToastProps) {
  const { t } = useTranslator("chat");
  return (
    <Toast title={t("agentModeActivated")} onClose={() => toast.dismiss(toastId)}>
      <p className="text-2">
        {richText(t("composer.toolbar.tipNewChat"), { b: <b className="font-semibold" /> })}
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
