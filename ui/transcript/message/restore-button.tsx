/*
 * Offers to go back to the point before a prompt, through a button and a dialog that asks how much
 * to restore. While the dialog is open and the app has code, a query finds out what would happen
 * to the data. The choice is then sent as one event to the state machine of the version preview,
 * which does the work. The same machine tells whether restoring is possible now and whether it is
 * under way.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { History } from "lucide-react";
import { use, useState } from "react";
import { losesData } from "#bridge/shared/data-return.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { DataReturnNotes } from "#ui/shared/versions/data-return-notes.tsx";
import { originBranchOf } from "#ui/shared/versions/state.ts";
import { forkedChatIdAtom } from "#ui/shared/versions/use-operation-results.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { HasCodeContext } from "../has-code.ts";

/**
 * These are only references to texts, and t looks them up on rendering. The dialog shows the first
 * one followed by one of the other two, depending on whether there is code.
 */
const forkText = phrase("chat:transcript.message.newChatCreatedWith");
const choiceText = phrase("chat:transcript.message.chooseRestoreCodeFork");
const stayText = phrase("chat:transcript.message.filesStay");

/** Starts a new chat from the point before a prompt, with or without the code of that time. */
export function RestoreButton({ messageId, className }: { messageId: number; className?: string }) {
  const { t } = useTranslator("chat");
  const appId = useAtomValue(selectedAppIdAtom);
  const store = useStore();
  const { state, projection, send } = useVersionPreview(appId);
  // Checked by the icon and by both confirming buttons, as it may change while the dialog is open.
  const { canRestore } = projection.capabilities;
  // Without code there is no query, no warning about streaming and no button to restore code;
  // forking the chat is all that is left.
  const hasCode = use(HasCodeContext);
  const [isOpen, setOpen] = useState(false);
  // Set from the notes on the data. When true, the button that restores code is no longer drawn as
  // dangerous, even if data would be lost.
  const [leavesData, setLeavesData] = useState(false);
  const chatId = useAtomValue(selectedChatIdAtom);
  // Opening the dialog enables the query. An earlier result may be shown while a new one is
  // fetched, so the button that restores code is busy until the fetch ends.
  const { data, isFetching } = useQuery({
    queryKey: queryKeys.versions.restoredData({ appId: appId ?? 0, messageId }),
    // The assertions on the ids hold because the query is not enabled while either is null. The 0
    // in the key is never fetched for the same reason.
    queryFn: () =>
      ipcClient.version.describeRestoredData({
        appId: appId!,
        to: { chatId: chatId!, messageId },
        branch: originBranchOf(state),
      }),
    enabled: isOpen && hasCode && appId !== null && chatId !== null,
    // The user may have entered rows a moment ago.
    staleTime: 0,
  });

  // Both confirming buttons end here and differ only in whether the code goes back as well.
  const requestRestoreToMessage = (restoreCodebase: boolean) => {
    if (appId === null || chatId === null) return;
    setOpen(false);
    // Records the chat the fork starts from before the event is sent, so it is in place by the
    // time a result can arrive.
    store.set(forkedChatIdAtom, chatId);
    const point = { appId, chatId, messageId, restoreCodebase };
    // Passes on the loss the user was told about. It is undefined when the query has brought no
    // data, as in an app without code.
    send({ type: "RESTORE_TO_MESSAGE", ...point, leavesData, toldLoss: data?.lost });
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
        description={`${t(forkText)} ${t(hasCode ? choiceText : stayText)}`}
        footer={
          <>
            <Button onClick={() => setOpen(false)}>{t("common:cancel")}</Button>
            <Button
              disabled={!canRestore}
              data-testid="fork-chat-button"
              onClick={onFirstClick(() => requestRestoreToMessage(false))}
            >
              {t("transcript.message.forkChatOnly")}
            </Button>
            {hasCode && (
              <Button
                variant={data && losesData(data) && !leavesData ? "danger" : "ink"}
                disabled={!canRestore}
                busy={isFetching}
                data-testid="confirm-restore-to-message-button"
                onClick={onFirstClick(() => requestRestoreToMessage(true))}
              >
                {t("transcript.message.restoreCodeForkChat")}
              </Button>
            )}
          </>
        }
      >
        {hasCode && <StreamingWarning />}
        {data && (
          <DataReturnNotes data={data} isDataLeft={leavesData} onLeaveData={setLeavesData} />
        )}
      </Dialog>
    </>
  );
}

/**
 * Its own component, so that the chat stream is followed only where the warning is rendered and
 * not by every restore button. It disables nothing itself.
 */
function StreamingWarning() {
  const { t } = useTranslator("chat");
  if (!useChatStream().isStreaming) return null;
  return <Banner variant="warn">{t("transcript.message.generationInProgressRestore")}</Banner>;
}
