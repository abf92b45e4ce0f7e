/*
 * Guides the user through a stopped merge or rebase, one stage at a time. The stage in the
 * conflicts picks the icon and wording from a table, and decides whether the file list and the
 * buttons appear. Buttons either hand the files to the agent or pass events and operations to the
 * shared ops object, and the box changes when new conflicts come back from there. While a
 * resolving chat is known, the box also watches its stream and reports its end, which is one of
 * two places that do so.
 */
import { CircleCheck, GitMerge, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useChatStreamState } from "#ui/shared/chat-stream/state-hooks.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import type { Conflicts } from "../ops/projection.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";
import { useAiConflictResolution } from "./use-ai-conflict-resolution.ts";

interface ConflictBoxProps {
  ops: GitHubOps;
  conflicts: Conflicts;
}

/**
 * Keyed by the stage type, so a stage added to it won't compile until it has an entry here.
 * Entries return phrases rather than finished text, because the translator comes from a hook that
 * runs in the component.
 */
const stages: Record<
  Conflicts["stage"],
  (conflicts: Conflicts) => { icon: ReactNode; title: Phrase; text: Phrase }
> = {
  // A continuation means that a sync was interrupted, and its absence that a plain merge was. With
  // two files and a continuation, the title says the sync is paused and the text gets a count of
  // 2.
  conflicted: ({ files: { length: count }, continuation }) => ({
    icon: <GitMerge className="text-warn" />,
    title: continuation
      ? phrase("home:integrations.github.syncPaused")
      : phrase("home:integrations.github.mergePaused"),
    text: continuation
      ? phrase("home:integrations.github.resolveToContinueSyncing", { count })
      : phrase("home:integrations.github.resolveToFinishMerging", { count }),
  }),
  resolving: () => ({
    icon: <Spinner />,
    title: phrase("home:integrations.github.resolvingConflictsInChat"),
    text: phrase("home:integrations.github.followProgressInChat"),
  }),
  checking: () => ({
    icon: <Spinner />,
    title: phrase("home:integrations.github.verifyingResolution"),
    text: phrase("home:integrations.github.checkingRepositoryRemainingConflicts"),
  }),
  "verification-failed": ({ verificationError }) => ({
    icon: <TriangleAlert className="text-warn" />,
    title: phrase("home:integrations.github.couldntVerifyResolution"),
    text: phrase("home:integrations.github.resolvedChangesStillSafe", {
      verificationError:
        verificationError ?? phrase("home:integrations.github.morvintStudioCouldntCheck"),
    }),
  }),
  "ready-to-sync": () => ({
    icon: <CircleCheck className="text-ok" />,
    title: phrase("home:integrations.github.conflictsResolved"),
    text: phrase("home:integrations.github.changesReadySyncGithub"),
  }),
};

/** Leads from the conflicts of a merge or a rebase to the next sync. */
export function ConflictBox({ ops, conflicts }: ConflictBoxProps) {
  const { t } = useTranslator("home");
  const { stage, files, resolutionChatId = null } = conflicts;
  const { icon, title, text } = stages[stage](conflicts);
  // In these two stages there is nothing for the user to decide, so the buttons go away and the
  // card loses its accent stripe. ConflictControls unmounts with them, even if the mutation it
  // started is still running.
  const isWorking = stage === "resolving" || stage === "checking";
  // Hooks can't be called conditionally, so null stands for "no chat to watch". Outside the
  // resolving stage the id is withheld even if the conflicts still carry one, which keeps an old
  // completion from being reported again.
  useReportFinishedChat(ops, stage === "resolving" ? resolutionChatId : null);
  return (
    <Card variant="sunken" stripe={isWorking ? undefined : "accent"} className="flex gap-2.5 p-3">
      <span className="flex h-chip items-center">{icon}</span>
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <div role="status">
          <div className="font-semibold">{t(title)}</div>
          <div className="wrap-anywhere text-2">{t(text)}</div>
        </div>
        {stage === "conflicted" && (
          <ul
            aria-label={t("integrations.github.conflictedFiles")}
            className="max-h-xs overflow-y-auto font-mono text-code"
          >
            {files.map((file) => (
              <li key={file} title={file} className="truncate">
                {file}
              </li>
            ))}
          </ul>
        )}
        {!isWorking && <ConflictControls ops={ops} conflicts={conflicts} />}
      </div>
    </Card>
  );
}

function ConflictControls({ ops, conflicts }: ConflictBoxProps) {
  const { t } = useTranslator("home");
  // The continuation is itself an operation, requested as it stands once the conflicts are
  // resolved. Its presence also chooses between the cancel labels for a sync and for a merge,
  // while abortOperation is what gets requested in both cases.
  const { stage, files, continuation, abortOperation } = conflicts;
  const { capabilities } = ops;
  const { resolveWithAI, isResolving } = useAiConflictResolution(ops.appId);
  // isResolving covers a start made from this component, and conflictResolutionClaimed a claim
  // known to the shared state. Either makes the button busy. Cancelling is also blocked during
  // isResolving, since a chat may be half created by then.
  const isOpeningChat = isResolving || ops.conflictResolutionClaimed;
  return (
    <div className="flex flex-wrap gap-2">
      {stage === "conflicted" && (
        <Button
          variant="ask"
          busy={isOpeningChat}
          disabled={!capabilities.canResolveConflicts}
          onClick={() => resolveWithAI(files)}
        >
          {isOpeningChat
            ? t("integrations.github.openingChat")
            : t("integrations.github.resolveWithAi")}
        </Button>
      )}
      {stage === "verification-failed" && (
        <Button
          variant="ask"
          disabled={!capabilities.canRetryConflictVerification}
          onClick={() => ops.send({ type: "RETRY_CONFLICT_VERIFICATION" })}
        >
          {t("integrations.github.tryAgain")}
        </Button>
      )}
      {stage === "ready-to-sync" && continuation && (
        <Button
          variant="ask"
          disabled={!capabilities.canContinueSync}
          onClick={() => ops.request(continuation)}
        >
          {t("integrations.github.continueSync")}
        </Button>
      )}
      <Button
        disabled={!capabilities.canCancelSync || isResolving}
        onClick={() => ops.request(abortOperation)}
      >
        {continuation ? t("integrations.github.cancelSync") : t("integrations.github.cancelMerge")}
      </Button>
    </div>
  );
}

/** The window that started the chat reports its end too, unless it was closed or reloaded. */
function useReportFinishedChat({ send }: GitHubOps, chatId: number | null): void {
  // A completion that is already there at mount counts too, so a chat that ended before this box
  // appeared is still reported.
  const hasFinished = Boolean(useChatStreamState(chatId)?.lastCompletion);
  // The event may be sent more than once for the same chat, here and by the code that submitted
  // the prompt. It carries the chat id, so the receiver can tell which resolution it belongs to.
  useEffect(() => {
    if (chatId !== null && hasFinished) send({ type: "CONFLICT_RESOLUTION_FINISHED", chatId });
  }, [chatId, hasFinished, send]);
}
