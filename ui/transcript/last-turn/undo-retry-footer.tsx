/*
 * Shows what can be done with a chat's last turn, and what its answer changed. The hook for the
 * last turn owns the running action and the open question; this component turns them into buttons,
 * notes and the confirm dialog. A separate query tells which turn was undone last, and that
 * decides on redo and the notes about the database. With a commit and a selected app the buttons
 * sit in the panel of modified files, otherwise in a plain row.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { Redo2, RefreshCw, Undo2 } from "lucide-react";
import type { ReactNode } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { placeName } from "#ui/shared/versions/data-return-notes.tsx";
import { useChatMessages } from "#ui/base/data/use-chat-messages.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { UndoRetryConfirmDialog } from "./confirm-dialog.tsx";
import { ModifiedFilesPanel } from "./modified-files.tsx";
import { type LastTurnAction, useLastTurn } from "./use-last-turn.ts";

/** Stands under the last message while no turn runs. */
export function UndoRetryFooter({ chatId }: { chatId: number }) {
  const { t } = useTranslator("chat");
  const appId = useAtomValue(selectedAppIdAtom);
  const messages = useChatMessages(chatId);
  const turn = useLastTurn(chatId, messages);
  const last = messages.at(-1);
  // Stays undefined while the chat ends with a prompt; then there is no commit either, and the
  // plain row is used.
  const answer = last?.role === "assistant" ? last : undefined;
  const commitHash = answer?.commitHash;
  // Redo needs an undone turn that begins after the last message. If it began at 3, a last id of 2
  // offers redo and 4 does not; an empty chat counts as 0.
  const { data: undone } = useQuery({
    queryKey: queryKeys.chats.undoneTurn({ chatId }),
    queryFn: () => ipcClient.version.getUndoneTurn({ chatId }),
  });
  // A chat that has gone on since keeps to its new course.
  const canRedo = undone != null && undone.firstMessageId > (last?.id ?? 0);

  // A running action disables all of these buttons, but only its own shows as busy and drops its
  // icon.
  const button = (action: LastTurnAction, label: string, icon: ReactNode, onClick: () => void) => (
    <Button
      size="sm"
      disabled={turn.isDisabled}
      busy={turn.running === action}
      data-testid={commitHash && `modified-files-${action}`}
      onClick={onClick}
    >
      {turn.running !== action && icon}
      {label}
    </Button>
  );
  // Any last message will do, so a prompt that got no answer can also be undone or sent again.
  const buttons = (
    <>
      {last && button("undo", t("transcript.lastTurn.undo"), <Undo2 />, turn.undoLastTurn)}
      {last && button("retry", t("common:retry"), <RefreshCw />, turn.retryLastTurn)}
    </>
  );
  // At the open end of its row: after the last redo no other button may come to where it was.
  const redo =
    canRedo && button("redo", t("transcript.lastTurn.redo"), <Redo2 />, turn.redoLastTurn);
  // The note that the database is behind waits until nothing runs, since a redo under way may be
  // about to change that.
  return (
    <div className="-mt-2">
      {commitHash && appId !== null ? (
        <ModifiedFilesPanel appId={appId} commitHash={commitHash} requestId={answer.requestId}>
          {redo}
          <div className="flex gap-1">{buttons}</div>
        </ModifiedFilesPanel>
      ) : (
        <div className="flex flex-wrap gap-1">
          {buttons}
          {redo}
        </div>
      )}
      {canRedo && undone.isDatabaseBehind && turn.running === null && (
        <p className="mt-1 text-small text-2">{t("transcript.lastTurn.databaseBehind")}</p>
      )}
      {canRedo &&
        undone.staying.map((place) => (
          <p key={place.database} className="mt-1 text-small text-2">
            {t("dataReturn.keepsChanges", { place: placeName(place, t) })}
          </p>
        ))}
      {turn.confirmation && (
        <UndoRetryConfirmDialog
          confirmation={turn.confirmation}
          actionsDisabled={turn.isDisabled}
          onCancel={turn.cancel}
          onConfirm={turn.confirm}
          onRetryFromCurrentCode={turn.retryFromCurrentCode}
        />
      )}
    </div>
  );
}
