import { useAtomValue, useStore } from "jotai";
import { History } from "lucide-react";
import { use, useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useChatStream } from "#ui/machines/chat-stream/use-chat-stream.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { HasCodeContext } from "../has-code.ts";

const forkText =
  "A new chat will be created with the messages up to this point. Your current chat is preserved and won't be changed.";
const choiceText = `Choose "Restore code & fork chat" to also roll the codebase back to how it was before this message, or "Fork chat only" to leave your files untouched.`;

/** Starts a new chat from the point before a prompt, with or without the code of that time. */
export function RestoreButton({ messageId, className }: { messageId: number; className?: string }) {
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
    send({ type: "RESTORE_TO_MESSAGE", appId, chatId, messageId, restoreCodebase });
  };

  return (
    <>
      <IconButton
        size="sm"
        label="Fork or restore to before this message in a new chat"
        aria-label="Restore to this point"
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
        title="Restore to this point?"
        description={hasCode ? `${forkText} ${choiceText}` : forkText}
        footer={
          <>
            <Button onClick={() => setOpen(false)}>Cancel</Button>
            <Button
              disabled={!canRestore}
              data-testid="fork-chat-button"
              onClick={() => requestRestoreToMessage(false)}
            >
              Fork chat only
            </Button>
            {hasCode && (
              <Button
                variant="ink"
                disabled={!canRestore}
                data-testid="confirm-restore-to-message-button"
                onClick={() => requestRestoreToMessage(true)}
              >
                Restore code & fork chat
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
  if (!useChatStream().isStreaming) return null;
  return (
    <Banner variant="warn">
      {`A generation is in progress. "Restore code & fork chat" will stop it first; "Fork chat only" leaves it running.`}
    </Banner>
  );
}
