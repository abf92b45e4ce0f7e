import { hostEntityDisposals } from "#bridge/host/entity-disposal.ts";
import { authError } from "#bridge/shared/errors.ts";
import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  gitHubOpsRejectsStale,
  gitHubOpsWindowMachine,
  isAbortOperation,
} from "#bridge/shared/machines/github-ops.ts";
import { requireApp } from "#host/apps/app-records.ts";
import {
  hostHeldLifecycle,
  type MachineContext,
  type MachineDefinition,
} from "#host/machines/definition.ts";
import { claimTimer, GitHubOpsCommandRunner, type GitHubOpsServices } from "./command-runner.ts";
import { type GitHubOpsTypes, initialGitHubOpsActorState } from "./state.ts";
import { transitionGitHubOps } from "./transition.ts";

/** Runs the git and GitHub operations of each app, one at a time. */
export function createGitHubOpsMachine(
  services: GitHubOpsServices,
): MachineDefinition<GitHubOpsTypes> {
  const { gate, toasts } = services;
  return {
    id: gitHubOpsWindowMachine.id,
    host: "main",
    initialState: () => initialGitHubOpsActorState,
    transition: transitionGitHubOps,
    createCommandRunner(context) {
      finishResolutionWithItsChat(context);
      const runner = new GitHubOpsCommandRunner(context, services);
      return (command) => gate.track(context.key.appId, runner.run(command));
    },
    createBeforeCommit: (context) => (previous, next) => {
      if (previous.conflictResolutionClaimId !== next.conflictResolutionClaimId)
        context.timers.remove(claimTimer);
    },
    lifecycle: {
      ...hostHeldLifecycle,
      flushOnShutdown: true,
      flush: ({ key }) => gate.settle(key.appId),
    },
    remote: {
      ...gitHubOpsWindowMachine.remote,
      projectSnapshot: (actor, { appId }, { snapshotRevision }) => ({
        appId,
        revision: snapshotRevision,
        state: actor.state,
        activeInvocationRef: actor.activeInvocationRef,
        conflictResolutionClaimed: actor.conflictResolutionClaimId !== null,
      }),
      revisionPolicy: (intent) => (gitHubOpsRejectsStale(intent) ? "reject-stale" : "allow-stale"),
      authorizeSubscribe({ key: { appId } }) {
        if (appId !== 0) requireApp(appId);
      },
      authorizeDispatch({ key: { appId }, event, sender, currentState }) {
        if (appId === 0) throw authError("A real app is required for GitHub operations");
        requireApp(appId);
        gate.assertAcceptingOperations(appId);
        if ("operationId" in event)
          toasts.recordInitiator(event.operationId, sender.windowSessionId);
        if (event.type !== "OP_REQUESTED" || !isAbortOperation(event.op.type)) return;
        const [target, active] = [event.activeInvocationRef, currentState.activeInvocationRef];
        if (!target || !active || !isSameInvocationRef(target, active))
          throw authError("Cancellation does not target the active Git operation");
      },
    },
  };
}

/** A deleted chat never completes its turn, and nothing else ends the stage "resolving". */
function finishResolutionWithItsChat(context: MachineContext<GitHubOpsTypes>): void {
  const stopListening = hostEntityDisposals.onChatDeleted((chatId) => {
    const { state } = context.getSnapshot();
    if (state.type === "conflicted" && state.resolutionChatId === chatId)
      context.send({ type: "CONFLICT_RESOLUTION_FINISHED", chatId });
  });
  context.tasks.replace("deleted-chats", stopListening);
}
