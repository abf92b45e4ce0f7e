import { useQueryClient } from "@tanstack/react-query";
import { useAtomValue, useStore } from "jotai";
import { useRef, useState } from "react";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStream } from "#ui/machines/chat-stream/use-chat-stream.ts";
import { restoreWhenRefused } from "#ui/shared/drafts.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { versionsQuery } from "#ui/base/data/use-versions.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError, showWarning } from "#ui/base/toasts/toasts.tsx";
import { lastPromptOf, planRollback, type Prompt, readPrompt, type Rollback } from "./plan.ts";

type Kind = "undo" | "retry";

/** An action that would revert more than the last answer, and waits for the user. */
export interface PendingTurnConfirmation {
  lastMessageId: number | undefined;
  rollback: Rollback;
  /** Set for a retry. */
  resend?: Prompt;
  uncommittedFileCount: number;
}

const failures = { undo: "Failed to undo changes", retry: "Failed to retry message" };

/** Undo and retry of a chat's last turn. */
export function useLastTurn(chatId: number, messages: readonly ChatMessage[]) {
  const store = useStore();
  const queryClient = useQueryClient();
  const appId = useAtomValue(selectedAppIdAtom);
  const preview = useVersionPreview(appId);
  const { streamMessage } = useChatStream();
  const [running, setRunning] = useState<Kind | null>(null);
  const [asked, setAsked] = useState<PendingTurnConfirmation | null>(null);
  /** Unlike state it is set at once, so that a second click finds it. */
  const isBusy = useRef(false);

  const { canRestore } = preview.projection.capabilities;
  const lastMessageId = messages.at(-1)?.id;
  const confirmation = asked?.lastMessageId === lastMessageId ? asked : null;

  /** After a wait, the user may be in another chat, or the chat may have gone on. */
  const isStillLastTurn = () =>
    store.get(selectedAppIdAtom) === appId &&
    store.get(selectedChatIdAtom) === chatId &&
    store.get(chatMessagesAtom).get(chatId)?.at(-1)?.id === lastMessageId;

  const run = (kind: Kind, action: (appId: number) => Promise<void>) => {
    if (appId === null || isBusy.current || !canRestore) return;
    isBusy.current = true;
    setRunning(kind);
    setAsked(null);
    action(appId)
      .catch((error: unknown) => {
        console.error(`Error during ${kind} operation:`, error);
        showError(failures[kind]);
      })
      .finally(() => {
        isBusy.current = false;
        setRunning(null);
      });
  };

  /** While an old version is checked out, the history that counts is that of the user's branch. */
  const readVersions = (app: number) => {
    const state = preview.getState();
    const ref =
      state.type === "previewing" &&
      state.session.checkedOutVersionId &&
      state.session.originBranch;
    return ref
      ? ipcClient.version.listVersions({ appId: app, ref })
      : queryClient.fetchQuery({ ...versionsQuery(app), staleTime: 0 });
  };

  const rollBack = async (app: number, rollback: Rollback, resend?: Prompt) => {
    const { versionId, expectedHeadOid, firstMessageId: messageId } = rollback;
    const currentChatMessageId = messageId === undefined ? undefined : { chatId, messageId };
    await preview.sendAndWaitForMutation({
      type: "RESTORE",
      appId: app,
      versionId,
      expectedHeadOid,
      currentChatMessageId,
    });
    if (!resend) return;
    // The restore has removed the prompt. So it is sent again wherever the user is by now, and goes
    // into the composer if the host does not take it.
    const draft = { text: resend.prompt, attachments: resend.attachments };
    streamMessage({ chatId, ...resend, redo: false, ...restoreWhenRefused(store, chatId, draft) });
  };

  const rollBackOrAsk = async (app: number, rollback: Rollback, resend?: Prompt) => {
    const uncommitted = resend ? await ipcClient.git.getUncommittedFiles({ appId: app }) : [];
    if (!isStillLastTurn()) return;
    if (rollback.extraCommits.length + uncommitted.length === 0)
      await rollBack(app, rollback, resend);
    else setAsked({ lastMessageId, rollback, resend, uncommittedFileCount: uncommitted.length });
  };

  const undoLastTurn = () =>
    run("undo", async (app) => {
      const rollback = planRollback("undo", messages, await readVersions(app));
      if (rollback) await rollBackOrAsk(app, rollback);
      else if (isStillLastTurn())
        showWarning("No source commit hash found for message. Need to manually undo code changes");
    });

  const retryLastTurn = () =>
    run("retry", async (app) => {
      const lastPrompt = lastPromptOf(messages);
      if (!lastPrompt) throw new Error("No user message found");
      // The files are read first: nothing is reverted for a prompt that cannot be sent again.
      const resend = await readPrompt(lastPrompt);
      const versions = messages.at(-1)?.commitHash ? await readVersions(app) : [];
      const rollback = planRollback("retry", messages, versions);
      if (rollback) await rollBackOrAsk(app, rollback, resend);
      else if (isStillLastTurn()) streamMessage({ chatId, ...resend, redo: true });
    });

  return {
    undoLastTurn,
    retryLastTurn,
    running,
    isDisabled: running !== null || !canRestore,
    confirmation,
    cancel: () => setAsked(null),
    confirm() {
      if (!confirmation) return;
      const { rollback, resend } = confirmation;
      run(resend ? "retry" : "undo", (app) => rollBack(app, rollback, resend));
    },
    retryFromCurrentCode() {
      const resend = confirmation?.resend;
      if (resend) run("retry", async () => streamMessage({ chatId, ...resend, redo: true }));
    },
  };
}
