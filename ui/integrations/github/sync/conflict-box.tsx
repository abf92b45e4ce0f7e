import { CircleCheck, GitMerge, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { countOf } from "#bridge/shared/count-of.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useChatStreamState } from "#ui/machines/chat-stream/state-hooks.ts";
import type { Conflicts } from "../ops/projection.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";
import { useAiConflictResolution } from "./use-ai-conflict-resolution.ts";

interface ConflictBoxProps {
  ops: GitHubOps;
  conflicts: Conflicts;
}

const stages: Record<
  Conflicts["stage"],
  (conflicts: Conflicts) => { icon: ReactNode; title: string; text: string }
> = {
  conflicted: ({ files: { length }, continuation }) => ({
    icon: <GitMerge className="text-warn" />,
    title: continuation ? "Sync paused" : "Merge paused",
    text: `Resolve ${countOf(length, "conflict")} to ${continuation ? "continue syncing" : "finish merging"}.`,
  }),
  resolving: () => ({
    icon: <Spinner />,
    title: "Resolving conflicts in chat…",
    text: "Follow progress in the chat.",
  }),
  checking: () => ({
    icon: <Spinner />,
    title: "Verifying resolution…",
    text: "Checking the repository for remaining conflicts.",
  }),
  "verification-failed": ({
    verificationError = "Morvint Studio couldn't check the repository.",
  }) => ({
    icon: <TriangleAlert className="text-warn" />,
    title: "Couldn't verify the resolution",
    text: `${verificationError} Your resolved changes are still safe.`,
  }),
  "ready-to-sync": () => ({
    icon: <CircleCheck className="text-ok" />,
    title: "Conflicts resolved",
    text: "Your changes are ready to sync to GitHub.",
  }),
};

/** Leads from the conflicts of a merge or a rebase to the next sync. */
export function ConflictBox({ ops, conflicts }: ConflictBoxProps) {
  const { stage, files, resolutionChatId = null } = conflicts;
  const { icon, title, text } = stages[stage](conflicts);
  const isWorking = stage === "resolving" || stage === "checking";
  useReportFinishedChat(ops, stage === "resolving" ? resolutionChatId : null);
  return (
    <Card variant="sunken" stripe={isWorking ? undefined : "accent"} className="flex gap-2.5 p-3">
      <span className="flex h-chip items-center">{icon}</span>
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <div role="status">
          <div className="font-semibold">{title}</div>
          <div className="wrap-anywhere text-2">{text}</div>
        </div>
        {stage === "conflicted" && (
          <ul
            aria-label="Conflicted files"
            className="max-h-40 overflow-y-auto font-mono text-code"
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
  const { stage, files, continuation, abortOperation } = conflicts;
  const { capabilities } = ops;
  const { resolveWithAI, isResolving } = useAiConflictResolution(ops.appId);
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
          {isOpeningChat ? "Opening chat…" : "Resolve with AI"}
        </Button>
      )}
      {stage === "verification-failed" && (
        <Button
          variant="ask"
          disabled={!capabilities.canRetryConflictVerification}
          onClick={() => ops.send({ type: "RETRY_CONFLICT_VERIFICATION" })}
        >
          Try again
        </Button>
      )}
      {stage === "ready-to-sync" && continuation && (
        <Button
          variant="ask"
          disabled={!capabilities.canContinueSync}
          onClick={() => ops.request(continuation)}
        >
          Continue to Sync
        </Button>
      )}
      <Button
        disabled={!capabilities.canCancelSync || isResolving}
        onClick={() => ops.request(abortOperation)}
      >
        {continuation ? "Cancel sync" : "Cancel merge"}
      </Button>
    </div>
  );
}

/** The window that started the chat reports its end too, unless it was closed or reloaded. */
function useReportFinishedChat({ send }: GitHubOps, chatId: number | null): void {
  const hasFinished = Boolean(useChatStreamState(chatId)?.lastCompletion);
  useEffect(() => {
    if (chatId !== null && hasFinished) send({ type: "CONFLICT_RESOLUTION_FINISHED", chatId });
  }, [chatId, hasFinished, send]);
}
