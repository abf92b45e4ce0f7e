/*
 * Draws the bar above the chat and, under it, the notices about the app's repository. A
 * `codeAppId` of null leaves out the history toggle and the notices, while the rest stays. The
 * toggles of the side area and the terminal keep their state in atoms: a single one says whether
 * the side area is open, but the terminal has a map by chat id, so it can be open in one chat and
 * closed in the next.
 */
import { atom, useAtom, useAtomValue, useStore } from "jotai";
import { PanelRight, Plus, SquareTerminal } from "lucide-react";
import { memo } from "react";
import { Button } from "#ui/kit/button.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useChatActions } from "#ui/navigation/chat-list/use-chat-actions.ts";
import { HistoryToggle } from "#ui/preview/history/history-toggle.tsx";
import { RepositoryNotices } from "#ui/preview/history/repository-notices.tsx";
import { withEntry } from "#ui/base/state/collections.ts";
import { isPreviewOpenAtom, terminalOpenByChatAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The bar above the chat: a new chat, and the toggles of the history, the terminal and the side area. */
export const ChatHeader = memo(function ChatHeader({
  codeAppId,
}: {
  /** Null in a project without code. */ codeAppId: number | null;
}) {
  const { t } = useTranslator("chat");
  // Takes the selected app and not `codeAppId`, which is null in a project without code, although
  // a chat can be started there too.
  const { startChat } = useChatActions(useAtomValue(selectedAppIdAtom));
  const [isPreviewOpen, setPreviewOpen] = useAtom(isPreviewOpenAtom);
  return (
    <>
      <header className="flex h-bar shrink-0 items-center gap-1 border-b px-2">
        <Button
          variant="ghost"
          size="sm"
          data-testid="new-chat-button"
          className="@max-sm:hidden"
          onClick={onFirstClick(startChat)}
        >
          <Plus />
          <span className="@max-md:sr-only">{t("newChat")}</span>
        </Button>
        {codeAppId !== null && <HistoryToggle appId={codeAppId} />}
        <span className="flex-1" />
        <TerminalToggle />
        <IconButton
          label={
            isPreviewOpen ? t("home:app.chatPage.hidePreview") : t("home:app.chatPage.showPreview")
          }
          pressed={isPreviewOpen}
          data-testid="toggle-preview-panel-button"
          onClick={() => setPreviewOpen(!isPreviewOpen)}
        >
          <PanelRight />
        </IconButton>
      </header>
      {codeAppId !== null && <RepositoryNotices key={codeAppId} appId={codeAppId} />}
    </>
  );
});

/** Undefined where no chat of an app is selected. */
const isTerminalOpenAtom = atom((get) => {
  // Undefined disables the button, while true and false are its pressed state. A chat without an
  // entry in the map counts as closed, because the comparison turns a missing value into false.
  const chatId = get(selectedChatIdAtom);
  if (chatId === null || get(selectedAppIdAtom) === null) return undefined;
  return get(terminalOpenByChatAtom).get(chatId) === true;
});

/**
 * Listens to the derived atom instead of the map: when another chat's entry changes, the result
 * here stays the same and nothing is rendered.
 */
function TerminalToggle() {
  const { t } = useTranslator("chat");
  const store = useStore();
  const isOpen = useAtomValue(isTerminalOpenAtom);
  const isDisabled = isOpen === undefined;
  const toggle = () => {
    // Read at the click, so that the component needn't listen to the selected chat as well.
    const chatId = store.get(selectedChatIdAtom);
    if (chatId !== null)
      store.set(terminalOpenByChatAtom, (openByChat) => withEntry(openByChat, chatId, !isOpen));
  };
  return (
    <IconButton
      label={t(isDisabled ? "terminal.toggleDisabledTooltip" : "terminal.toggleTooltip")}
      aria-label={t("terminal.toggleAriaLabel")}
      pressed={isOpen === true}
      disabled={isDisabled}
      data-testid="toggle-terminal-button"
      onClick={toggle}
    >
      <SquareTerminal />
    </IconButton>
  );
}
