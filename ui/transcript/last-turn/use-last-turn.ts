import { useIsMutating } from "@tanstack/react-query";
import { atom, useAtomValue, useStore } from "jotai";
import { useRef, useState } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { type DataReturn, isHarmless } from "#bridge/shared/data-return.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { restoreWhenRefused } from "#ui/shared/drafts.ts";
import { SettledFailure } from "#ui/shared/versions/settlement.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { showError, showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { lastPromptOf, type Prompt, readPrompt } from "#ui/shared/chat-stream/stored-prompt.ts";

export type LastTurnAction = "undo" | "redo" | "retry";

/** An action that would also revert later changes, and waits for the user. */
export interface PendingTurnConfirmation {
  action: LastTurnAction;
  lastMessageId: number | undefined;
  /** Set for a retry. */
  resend?: Prompt;
  /** The files with later changes. */
  files: string[];
  /** Files that somebody else may have written while a command ran. */
  doubtful: string[];
  data: DataReturn;
}

/** What an undo leaves as it is. */
export interface KeptAtUndo {
  leavesData?: boolean;
  leavesDoubtful?: boolean;
}

const failures = {
  undo: phrase("chat:transcript.lastTurn.failedUndoChanges"),
  redo: phrase("chat:transcript.lastTurn.failedRedoChanges"),
  retry: phrase("chat:transcript.lastTurn.failedRetryMessage"),
};

/** By chat: whoever was in another one when the question came finds it when he returns. */
const confirmationsAtom = atom<ReadonlyMap<number, PendingTurnConfirmation>>(new Map());

/** Undo, redo and retry of a chat's last turn. */
export function useLastTurn(chatId: number, messages: readonly ChatMessage[]) {
  const { t } = useTranslator("chat");
  const store = useStore();
  const appId = useAtomValue(selectedAppIdAtom);
  const preview = useVersionPreview(appId);
  const { streamMessage } = useChatStream();
  const [running, setRunning] = useState<LastTurnAction | null>(null);
  const asked = useAtomValue(confirmationsAtom).get(chatId);
  const setAsked = (question: PendingTurnConfirmation | null) =>
    store.set(confirmationsAtom, (all) =>
      question ? withEntry(all, chatId, question) : withoutEntry(all, chatId),
    );
  /** Unlike state it is set at once, so that a second click finds it. */
  const isBusy = useRef(false);

  // What an approval has done so far is not yet all that there is to take back.
  const isApplying = useIsMutating({ mutationKey: queryKeys.proposals.approval({ chatId }) }) > 0;
  const canChange = preview.projection.capabilities.canRestore && !isApplying;
  const last = messages.at(-1);
  const confirmation = asked && asked.lastMessageId === last?.id ? asked : null;

  /** After a wait, which a database may make long, the chat may have gone on. */
  const isStillLastTurn = () => store.get(chatMessagesAtom).get(chatId)?.at(-1)?.id === last?.id;

  const run = (action: LastTurnAction, work: (appId: number) => Promise<void>) => {
    if (appId === null || isBusy.current || !canChange) return;
    isBusy.current = true;
    setRunning(action);
    setAsked(null);
    work(appId)
      .catch((error: unknown) => {
        console.error(`Error during ${action} operation:`, error);
        if (error instanceof SettledFailure) return;
        showError(`${String(failures[action])}: ${errorMessage(error)}`);
      })
      .finally(() => {
        isBusy.current = false;
        setRunning(null);
      });
  };

  const change = async (
    app: number,
    { action, resend, lastMessageId, data }: Omit<PendingTurnConfirmation, "files" | "doubtful">,
    { overwrite = false, ...kept }: { overwrite?: boolean } & KeptAtUndo = {},
  ) => {
    const turn = { appId: app, chatId, overwrite };
    await preview.sendAndWaitForMutation(
      action === "redo" || lastMessageId === undefined
        ? { type: "REDO", ...turn }
        : { type: "UNDO", ...turn, messageId: lastMessageId, toldLoss: data.lost, ...kept },
    );
    if (!resend) return;
    // The undo has removed the prompt. So it is sent again wherever the user is by now, and goes
    // into the composer if the host does not take it.
    const draft = { text: resend.prompt, attachments: resend.attachments };
    streamMessage({ chatId, ...resend, redo: false, ...restoreWhenRefused(store, chatId, draft) });
  };

  const changeOrAsk = async (app: number, action: LastTurnAction, resend?: Prompt) => {
    const { state } = preview;
    // The files of an old version say nothing about the answer.
    if ("session" in state && state.session.checkedOutVersionId)
      await preview.sendAndWaitForMutation({ type: "CLOSE" });
    const messageId = action === "redo" ? undefined : last?.id;
    const later = await ipcClient.version.findLaterChanges({ appId: app, chatId, messageId });
    if (!isStillLastTurn()) return;
    const request = { action, resend, lastMessageId: last?.id };
    const isAlone = later && later.files.length + later.doubtful.length === 0;
    if (isAlone && isHarmless(later.data)) await change(app, { ...request, data: later.data });
    else if (later) setAsked({ ...request, ...later });
    else if (resend) streamMessage({ chatId, ...resend, redo: true });
    else showWarning(t("transcript.lastTurn.noSourceCommitHash"));
  };

  const retryLastTurn = () =>
    run("retry", async (app) => {
      const lastPrompt = lastPromptOf(messages);
      if (!lastPrompt) throw new Error(t("transcript.lastTurn.noUserMessageFound"));
      // The files are read first: nothing is reverted for a prompt that cannot be sent again.
      const resend = await readPrompt(lastPrompt);
      if (last?.role === "assistant") await changeOrAsk(app, "retry", resend);
      else if (isStillLastTurn()) streamMessage({ chatId, ...resend, redo: true });
    });

  return {
    undoLastTurn: () => run("undo", (app) => changeOrAsk(app, "undo")),
    redoLastTurn: () => run("redo", (app) => changeOrAsk(app, "redo")),
    retryLastTurn,
    running,
    isDisabled: running !== null || !canChange,
    confirmation,
    cancel: () => setAsked(null),
    confirm(kept: KeptAtUndo) {
      const chosen = { overwrite: true, ...kept };
      if (confirmation) run(confirmation.action, (app) => change(app, confirmation, chosen));
    },
    retryFromCurrentCode() {
      const resend = confirmation?.resend;
      if (resend) run("retry", async () => streamMessage({ chatId, ...resend, redo: true }));
    },
  };
}
