import { useCallback, useEffect } from "react";
import {
  type GitHubOp,
  gitHubOpsActorKey,
  type GitHubOpsIntent,
  gitHubOpsWindowMachine,
  isAbortOperation,
} from "#bridge/shared/machines/github-ops.ts";
import { useRemoteActor } from "#ui/machines/use-remote-actor.ts";
import { pollMs } from "#ui/base/data/use-repository-status.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { gitHubOpsCapabilities, projectGitHubOps } from "./projection.ts";

export type GitHubOps = ReturnType<typeof useGitHubOps>;

export const newGitHubOperationId = () => `github-operation:${crypto.randomUUID()}`;

/** The git and GitHub operations of an app. Their outcome arrives as a new state, in every window. */
export function useGitHubOps(appId: number, { reconcileOnMount = true } = {}) {
  const actor = useRemoteActor(gitHubOpsWindowMachine, gitHubOpsActorKey(appId));
  const { connection, dispatch } = actor;
  const { state, revision, activeInvocationRef, conflictResolutionClaimed } = actor.state;
  const isReady = connection === "ready";

  const send = useCallback(
    (intent: GitHubOpsIntent) => {
      dispatch(intent).catch(() =>
        showError(phrase("home:integrations.github.githubControlsTemporarilyUnavailable")),
      );
    },
    [dispatch],
  );

  // The user may have merged or rebased in a terminal.
  useEffect(() => {
    if (!reconcileOnMount || !isReady) return undefined;
    const reconcile = () => send({ type: "RECONCILE_REQUESTED" });
    reconcile();
    window.addEventListener("focus", reconcile);
    // The application has a terminal of its own.
    const timer = setInterval(reconcile, pollMs);
    return () => {
      window.removeEventListener("focus", reconcile);
      clearInterval(timer);
    };
  }, [reconcileOnMount, isReady, send]);

  return {
    ...projectGitHubOps(state),
    capabilities: gitHubOpsCapabilities(isReady ? state : null),
    appId,
    state,
    revision,
    connection,
    conflictResolutionClaimed,
    send,
    request: (op: GitHubOp) =>
      send({
        type: "OP_REQUESTED",
        op,
        operationId: newGitHubOperationId(),
        // The host accepts an abort only when it names what it is meant for.
        ...(isAbortOperation(op.type) && activeInvocationRef && { activeInvocationRef }),
      }),
  };
}
