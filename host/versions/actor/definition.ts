import { authError } from "#bridge/shared/errors.ts";
import {
  type VersionPreviewSession,
  versionPreviewWindowMachine,
} from "#bridge/shared/machines/version-preview.ts";
import type { TransitionObserver } from "#bridge/shared/state/dispatcher.ts";
import { createLogger } from "#host/base/logging.ts";
import { requireApp } from "#host/apps/app-records.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import { hostHeldLifecycle, type MachineDefinition } from "#host/machines/definition.ts";
import { checkoutVersion } from "../operations/checkout-version.ts";
import { requireRepository } from "../repository.ts";
import { loadCheckpoint, saveCheckpoint } from "./checkpoints.ts";
import { type RunnerServices, VersionPreviewCommandRunner } from "./command-runner.ts";
import {
  closed,
  type VersionPreviewActorState,
  type VersionPreviewCommand,
  type VersionPreviewEvent,
  type VersionPreviewTypes,
} from "./state.ts";
import { transitionVersionPreview } from "./transition.ts";
import type { VersionPreviewWindowInterests } from "./window-interests.ts";

const log = createLogger("version_preview");

export interface VersionPreviewServices extends RunnerServices {
  interests: VersionPreviewWindowInterests;
}

/** Moves the repository of each app away from its branch, and back. */
export function createVersionPreviewMachine(
  services: VersionPreviewServices,
): MachineDefinition<VersionPreviewTypes> {
  const { gate, presenter } = services;
  return {
    id: versionPreviewWindowMachine.id,
    host: "main",
    initialState: ({ appId }) => ({
      state: readInterruptedState(appId),
      activeInvocationRef: null,
      lastSettlement: null,
    }),
    transition: transitionVersionPreview,
    createCommandRunner(context) {
      const { appId } = context.key;
      if (context.getSnapshot().state.type !== "closed") {
        gate.reconciling.add(appId);
        context.send({ type: "RECONCILE_REQUESTED" });
      }
      const runner = new VersionPreviewCommandRunner(context, services);
      return (command) => gate.track(appId, runner.run(command));
    },
    createObserver: ({ key }) => createObserver(key.appId, services),
    lifecycle: {
      ...hostHeldLifecycle,
      flushOnShutdown: true,
      flush: async ({ key, cause, snapshot: { state } }) => {
        await gate.settle(key.appId);
        const isAway = state.type === "checking-out" || state.type === "previewing";
        if (cause === "shutdown" && isAway) await leaveVersion(state.session);
      },
      onDisposed: ({ key }) => void gate.reconciling.delete(key.appId),
    },
    remote: {
      ...versionPreviewWindowMachine.remote,
      projectSnapshot: (actor, { appId }, { snapshotRevision }) => ({
        ...actor,
        appId,
        revision: snapshotRevision,
      }),
      revisionPolicy: () => "reject-stale",
      authorizeSubscribe({ key: { appId } }) {
        if (appId !== 0) requireApp(appId);
        gate.assertAcceptingOperations(appId);
      },
      authorizeDispatch({ key: { appId }, event, sender }) {
        if (appId === 0) throw authError("A real app is required for version preview");
        requireApp(appId);
        gate.assertReadyForIntent(appId);
        presenter.recordInitiator(event.operationId, sender.windowSessionId);
      },
    },
  };
}

/**
 * Whoever quits goes on in an editor or a terminal, and would take the files of an earlier version for the
 * newest. If there is no time for it, or he has worked on that version, the next start offers the way back.
 */
async function leaveVersion({ appId, originBranch }: VersionPreviewSession): Promise<void> {
  try {
    // He may have gone to another branch there already.
    const branch = await gitCurrentBranch({ path: requireRepository(appId) });
    const ref = branch ?? originBranch;
    if (ref === null) return;
    const change = { appId, purpose: "return", ref, isUnwatched: true } as const;
    const { notification } = await checkoutVersion(change);
    // Of a database that was out of reach, which the next start connects again.
    if (notification === null) saveCheckpoint(appId, closed);
  } catch (error) {
    log.error(`App ${appId} stays at an earlier version:`, error);
  }
}

/** Without its checkpoint, an app at an earlier version is one on no branch: windows offer a way to one. */
function readInterruptedState(appId: number): VersionPreviewActorState["state"] {
  try {
    return loadCheckpoint(appId);
  } catch (error) {
    log.error(`Failed to read the checkpoint of app ${appId}:`, error);
    return closed;
  }
}

function createObserver(
  appId: number,
  { interests, presenter }: VersionPreviewServices,
): TransitionObserver<VersionPreviewActorState, VersionPreviewEvent, VersionPreviewCommand> {
  return {
    onTransitionApplied({ previous, state, event, commands }) {
      try {
        saveCheckpoint(appId, state.state);
      } catch (error) {
        // A step that depends on the checkpoint saves it again, and does not start without it.
        log.error(`Failed to save the checkpoint of app ${appId}:`, error);
      }
      if (state.state.type === "closed") interests.clear(appId);

      const active = state.activeInvocationRef?.operationId;
      if ("operationId" in event) {
        if (event.operationId === active) presenter.confirm(active);
        else presenter.forget(event.operationId);
      }
      const ended = previous.activeInvocationRef?.operationId;
      const hasErrorToSend = commands.some(({ type }) => type === "notify-error");
      if (ended !== undefined && ended !== active && !hasErrorToSend) presenter.forget(ended);
    },
    onEventIgnored({ state, event }) {
      if ("operationId" in event && event.operationId !== state.activeInvocationRef?.operationId)
        presenter.forget(event.operationId);
    },
  };
}
