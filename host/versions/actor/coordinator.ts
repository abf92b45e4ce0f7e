/*
 * Keeps track of which windows look at an app and drives that app's preview machine from outside,
 * so that its repository gets back to a branch when it has to. The machine is created here and
 * shares the gate, the presenter and the interests with this class: its commands run under the
 * gate on which closing waits, and its observer clears the interests once the state is closed. The
 * state is read from the live actor, and an app without one counts as closed. Closing therefore
 * brings the actor to life first, which loads the saved checkpoint.
 */
import { randomUUID } from "node:crypto";
import type { VersionPreviewExit } from "#bridge/contracts/version.ts";
import { versionPreviewKey } from "#bridge/shared/machines/version-preview.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import type { BackgroundWork, ClosedWork } from "#host/apps/services.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import type { MachineDefinition, RemoteSender } from "#host/machines/definition.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { removeAllCheckpoints, removeCheckpoint } from "./checkpoints.ts";
import { createVersionPreviewMachine } from "./definition.ts";
import { VersionOperationGate } from "./operation-gate.ts";
import { VersionPreviewPresenter } from "./presenter.ts";
import type { VersionPreviewState, VersionPreviewTypes } from "./state.ts";
import { VersionPreviewWindowInterests } from "./window-interests.ts";

/** In these states the repository is on a branch, or on its way to one. */
const needsNoClose = new Set(["closed", "returning", "switching-branch"]);

/** In these it may be at an earlier version. */
const holdsVersion = new Set([
  "resolving-origin",
  "checking-out",
  "previewing",
  "returning",
  "recovery-required",
]);

const newOperationId = () => `version-preview:close:${randomUUID()}`;

/** Ends a preview when its last window leaves it, before an answer, and before its app is deleted. */
export class VersionPreviewCoordinator implements BackgroundWork {
  readonly name = "version-preview";
  readonly machine: MachineDefinition<VersionPreviewTypes>;
  readonly #gate = new VersionOperationGate();
  readonly #presenter = new VersionPreviewPresenter();
  readonly #interests = new VersionPreviewWindowInterests();

  constructor() {
    this.machine = createVersionPreviewMachine({
      gate: this.#gate,
      presenter: this.#presenter,
      interests: this.#interests,
    });
  }

  /** Reads the branch. Whoever has changed to one in a terminal does not look at a version any more. */
  async followBranch(appId: number, path: string): Promise<string | null> {
    // Read before the wait: if a preview began while git was running, the branch found could be
    // the one it was just leaving, and the new preview would be closed for it.
    const wasPreviewing = this.#stateOf(appId) === "previewing";
    const branch = await gitCurrentBranch({ path });
    if (wasPreviewing && branch !== null)
      this.#actor(appId)?.send({ type: "CLOSE", operationId: newOperationId() });
    return branch;
  }

  acquireWindowInterest(appId: number, windowId: number): boolean {
    this.#gate.assertAcceptingOperations(appId);
    return this.#interests.acquire(appId, windowId);
  }

  restoreWindowInterest(appId: number, windowId: number): boolean {
    this.#gate.assertAcceptingOperations(appId);
    return this.#interests.acquireIfUnowned(appId, windowId);
  }

  /** Returns whether this began to close the preview. */
  releaseWindowInterest({
    appId,
    webContentsId,
    windowSessionId,
    operationId,
    exit,
  }: RemoteSender & { appId: number; operationId: string; exit: VersionPreviewExit }): boolean {
    // Decided before the release below, after which this window would no longer count as an owner.
    const closes =
      this.#interests.isLastOwner(appId, webContentsId) && !needsNoClose.has(this.#stateOf(appId));
    // Must precede the event, since the machine's observer confirms or forgets the initiator of
    // this operation once the event is handled.
    if (closes) this.#presenter.recordInitiator(operationId, windowSessionId);
    this.#interests.release(appId, webContentsId);
    if (!closes) return false;
    this.#actor(appId)?.send(
      exit.type === "close"
        ? { type: "CLOSE", operationId }
        : { type: "APP_CHANGED", nextAppId: exit.nextAppId, operationId },
    );
    return true;
  }

  close(appId: number | "all"): ClosedWork {
    return {
      reopen: this.#gate.fence(appId),
      // For "all" this resolves without closing previews; at shutdown the machine's own flush
      // tries to take the repositories back.
      settle: async () => appId !== "all" && this.#close(appId),
      dispose: () => this.#dispose(appId),
    };
  }

  async returnToBranch(appId: number): Promise<void> {
    this.#resume(appId);
    if (!holdsVersion.has(this.#stateOf(appId))) return;
    await this.#close(appId);
    // The return may have ended in "recovery-required", so the state is asked again before the
    // caller may go on.
    if (!holdsVersion.has(this.#stateOf(appId))) return;
    const message =
      "The app is at an earlier version, and could not return to the latest one. Exit the version, then try again.";
    throw preconditionError(message);
  }

  async #close(appId: number): Promise<void> {
    this.#resume(appId);
    // What to send depends on how the running operation ends.
    await this.#gate.settle(appId);
    // Read after the wait: a return that was under way may by now be "closed", which needs no
    // event, or "recovery-required", which takes RETRY_RETURN instead of CLOSE.
    const state = this.#stateOf(appId);
    if (needsNoClose.has(state)) return;
    const type = state === "recovery-required" ? "RETRY_RETURN" : "CLOSE";
    await this.#actor(appId)?.enqueue({ type, operationId: newOperationId() }).settled;
    // The commands that the event has started are tracked by the gate, and callers look at the
    // state they lead to.
    await this.#gate.settle(appId);
  }

  /** Since the start, no window may have opened an app that was left at an earlier version. */
  #resume(appId: number): void {
    mainActorHost.ensureById(this.machine.id, versionPreviewKey(appId));
  }

  async #dispose(appId: number | "all"): Promise<void> {
    try {
      if (appId === "all") await mainActorHost.disposeMachine(this.machine.id);
      else await mainActorHost.entityDeleted(this.machine.id, versionPreviewKey(appId));
    } finally {
      // Runs even if disposal fails, and after it, because a transition of a live actor would save
      // the checkpoint again.
      this.#interests.clear(appId);
      if (appId === "all") removeAllCheckpoints();
      else removeCheckpoint(appId);
    }
  }

  #actor(appId: number) {
    return mainActorHost.peek<VersionPreviewTypes>(this.machine.id, versionPreviewKey(appId));
  }

  #stateOf(appId: number): VersionPreviewState["type"] {
    return this.#actor(appId)?.getSnapshot().state.type ?? "closed";
  }
}
