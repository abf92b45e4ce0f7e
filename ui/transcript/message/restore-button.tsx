import { useAtomValue, useStore } from "jotai";
import { History } from "lucide-react";
import { use, useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { forkedChatIdAtom } from "#ui/shared/versions/use-operation-results.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { HasCodeContext } from "../has-code.ts";

const forkText = phrase("chat:transcript.message.newChatCreatedWith");
const choiceText = phrase("chat:transcript.message.chooseRestoreCodeFork");

/** Starts a new chat from the point before a prompt, with or without the code of that time. */
export function RestoreButton({ messageId, className }: { messageId: number; className?: string }) {
  const { t } = useTranslator("chat");
  const appId = useAtomValue(selectedAppIdAtom);
  const store = useStore();
  const { state, projection, send } = useVersionPreview(appId);
  const { canRestore } = projection.capabilities;
  const hasCode = use(HasCodeContext);
  const [isOpen, setOpen] = useState(false);

  const requestRestoreToMessage = (restoreCodebase: boolean) => {
    const chatId = store.get(selectedChatIdAtom);
    if (appId === null || chatId === null) return;
    setOpen(false);
    store.set(forkedChatIdAtom, chatId);
    send({ type: "RESTORE_TO_MESSAGE", appId, chatId, messageId, restoreCodebase });
  };

  return (
    <>
      <IconButton
        size="sm"
        label={t("transcript.message.forkOrRestoreBefore")}
        aria-label={t("transcript.message.restorePoint")}
        data-testid="restore-to-message-button"
        disabled={!canRestore}
        className={className}
        onClick={() => setOpen(true)}
      >
        {state.type === "restoring" ? <Spinner /> : <History />}
      </IconButton>
      <Dialog
        open={isOpen}
        onOpenChange={setOpen}
        title={t("transcript.message.restorePoint2")}
        description={hasCode ? `${t(forkText)} ${t(choiceText)}` : t(forkText)}
        footer={
          <>
            <Button onClick={() => setOpen(false)}>{t("common:cancel")}</Button>
            <Button
              disabled={!canRestore}
              data-testid="fork-chat-button"
              onClick={() => requestRestoreToMessage(false)}
            >
              {t("transcript.message.forkChatOnly")}
            </Button>
            {hasCode && (
              <Button
                variant="ink"
                disabled={!canRestore}
                data-testid="confirm-restore-to-message-button"
                onClick={() => requestRestoreToMessage(true)}
              >
                {t("transcript.message.restoreCodeForkChat")}
              </Button>
            )}
          </>
        }
      >
        {hasCode && <StreamingWarning />}
      </Dialog>
    </>
  );
}

function StreamingWarning() {
  const { t } = useTranslator("chat");
  if (!useChatStream().isStreaming) return null;
  return <Banner variant="warn">{t("transcript.message.generationInProgressRestore")}</Banner>;
}
