import { useAtomValue } from "jotai";
import { RefreshCw, Undo2 } from "lucide-react";
import { use } from "react";
import { Button } from "#ui/kit/button.tsx";
import { useChatMessages } from "#ui/base/data/use-chat-messages.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { HasCodeContext } from "../has-code.ts";
import { UndoRetryConfirmDialog } from "./confirm-dialog.tsx";
import { ModifiedFilesPanel } from "./modified-files.tsx";
import { useLastTurn } from "./use-last-turn.ts";

/** Stands under the last message while no turn runs. */
export function UndoRetryFooter({ chatId }: { chatId: number }) {
  const appId = useAtomValue(selectedAppIdAtom);
  const hasCode = use(HasCodeContext);
  const messages = useChatMessages(chatId);
  const turn = useLastTurn(chatId, messages);
  const { running, isDisabled, confirmation } = turn;
  const last = messages.at(-1);
  const answer = last?.role === "assistant" ? last : undefined;
  const commitHash = answer?.commitHash;

  const buttons = (
    <>
      {answer && hasCode && (
        <Button
          size="sm"
          disabled={isDisabled}
          busy={running === "undo"}
          data-testid={commitHash && "modified-files-undo"}
          onClick={turn.undoLastTurn}
        >
          {running !== "undo" && <Undo2 />}
          Undo
        </Button>
      )}
      <Button
        size="sm"
        disabled={isDisabled}
        busy={running === "retry"}
        data-testid={commitHash && "modified-files-retry"}
        onClick={turn.retryLastTurn}
      >
        {running !== "retry" && <RefreshCw />}
        Retry
      </Button>
    </>
  );
  return (
    <div className="-mt-2">
      {commitHash && appId !== null ? (
        <ModifiedFilesPanel appId={appId} commitHash={commitHash}>
          {buttons}
        </ModifiedFilesPanel>
      ) : (
        <div className="flex gap-1">{buttons}</div>
      )}
      {confirmation && (
        <UndoRetryConfirmDialog
          confirmation={confirmation}
          actionsDisabled={isDisabled}
          onCancel={turn.cancel}
          onConfirm={turn.confirm}
          onRetryFromCurrentCode={turn.retryFromCurrentCode}
        />
      )}
    </div>
  );
}
