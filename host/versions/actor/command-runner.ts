import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { VersionPreviewInvocationRef as Ref } from "#bridge/shared/machines/version-preview.ts";
import { assertNoAnswerBegun } from "#host/chat/turns/running-streams.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import type { MachineContext } from "#host/machines/definition.ts";
import { appRunController } from "#host/runner/app-run/controller.ts";
import { installMissingPackages } from "#host/runner/app-run/missing-packages.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";
import { showChanges } from "#host/runner/servers/tell-running-app.ts";
import { checkoutVersion } from "../operations/checkout-version.ts";
import { afterVersion } from "../operations/data-return.ts";
import type { VersionOperationResult } from "../operations/records.ts";
import { recoverRepository } from "../operations/recover-repository.ts";
import { restoreToMessage } from "../operations/restore-to-message.ts";
import { revertVersion } from "../operations/revert-version.ts";
import { changeTurn } from "../operations/undo-turn.ts";
import { notingReplacedFiles } from "../replaced-files.ts";
import { requireRepository } from "../repository.ts";
import { saveCheckpoint } from "./checkpoints.ts";
import type { VersionOperationGate } from "./operation-gate.ts";
import { repositoryScopes, type VersionPreviewPresenter } from "./presenter.ts";
import type {
  CheckoutCommand,
  CommandResult,
  RestoreCommand,
  VersionPreviewCommand,
  VersionPreviewTypes,
} from "./state.ts";

export interface RunnerServices {
  gate: VersionOperationGate;
  presenter: VersionPreviewPresenter;
}

const checkouts = {
  checkout: {
    purpose: "preview",
    refusedAction: "view an earlier version",
    success: "CHECKOUT_SUCCEEDED",
    failure: "CHECKOUT_FAILED",
  },
  return: {
    purpose: "return",
    refusedAction: null,
    success: "RETURN_SUCCEEDED",
    failure: "RETURN_FAILED",
  },
  "switch-branch": {
    purpose: "return",
    refusedAction: "switch branches",
    success: "SWITCH_BRANCH_SUCCEEDED",
    failure: "SWITCH_BRANCH_FAILED",
  },
} as const;

/**
 * Runs the commands of one app's actor. It reports through `context.send`: the `send` of a command
 * would drop its result once a window has asked to close meanwhile.
 */
export class VersionPreviewCommandRunner {
  readonly #context: MachineContext<VersionPreviewTypes>;
  readonly #services: RunnerServices;
  readonly #appId: number;
  /** Since when the app shows other versions. */
  #lookBegan: number | null = null;

  constructor(context: MachineContext<VersionPreviewTypes>, services: RunnerServices) {
    this.#context = context;
    this.#services = services;
    this.#appId = context.key.appId;
  }

  async run(command: VersionPreviewCommand): Promise<void> {
    if (command.type === "reconcile") return this.#reconcile();
    const { invocationRef } = command;
    const report = (result: CommandResult) => this.#context.send({ ...result, invocationRef });
    switch (command.type) {
      case "resolve-origin":
        return report(await this.#resolveOrigin());
      case "restore":
      case "restore-to-message":
      case "change-turn":
        return report(await this.#restore(command, invocationRef));
      case "notify-error":
        this.#services.presenter.publishError(invocationRef, command.message);
        return this.#services.presenter.forget(invocationRef.operationId);
      default:
        return report(await this.#checkOut(command, invocationRef));
    }
  }

  async #reconcile(): Promise<void> {
    const branch = await recoverRepository(this.#appId);
    this.#services.gate.reconciling.delete(this.#appId);
    this.#context.send({ type: "RECONCILED", branch });
  }

  async #resolveOrigin(): Promise<CommandResult> {
    try {
      const branch = await gitCurrentBranch({ path: requireRepository(this.#appId) });
      if (branch !== null) return { type: "ORIGIN_RESOLVED", branch };
    } catch {
      // As without a branch, there would be nowhere to return to.
    }
    return { type: "ORIGIN_RESOLUTION_FAILED" };
  }

  async #checkOut(command: CheckoutCommand, invocation: Ref): Promise<CommandResult> {
    const { type, ref, originBranch } = command;
    const { gate } = this.#services;
    const { purpose, refusedAction, success, failure } = checkouts[type];
    const isLook = purpose === "preview";
    let result: VersionOperationResult;
    const at = Date.now();
    try {
      if (type !== "return") gate.assertAcceptingOperations(this.#appId);
      // Else it would first restart the app for other packages, and wait for a command of the agent.
      if (refusedAction) assertNoAnswerBegun(this.#appId, refusedAction);
      this.#saveCheckpointFirst();
      // Whoever has left the version in a terminal stays on the branch to which he went.
      const path = requireRepository(this.#appId);
      const chosen = type === "return" ? await gitCurrentBranch({ path }) : null;
      const target = chosen ?? ref;
      if (!gate.isFenced(this.#appId)) await installMissingPackages(this.#appId, target);
      const since = isLook ? await afterVersion(path, target) : this.#lookBegan;
      result = await notingReplacedFiles(this.#appId, path, () =>
        checkoutVersion({ appId: this.#appId, purpose, ref: target, originBranch }),
      );
      if (since !== null) result.codeReturn = { since, isRedo: false, isLook, at };
    } catch (error) {
      // The state that follows from a failed return has a notice of its own.
      if (type === "return") return { type: failure, error: { message: errorMessage(error) } };
      return { type: failure, error: this.#fail(invocation, error) };
    }
    this.#lookBegan = isLook ? (this.#lookBegan ?? at) : null;
    await this.#complete(invocation, result);
    return { type: success };
  }

  #saveCheckpointFirst(): void {
    try {
      saveCheckpoint(this.#appId, this.#context.getSnapshot().state);
    } catch (error) {
      const message = `The version operation was not started because its recovery checkpoint could not be saved: ${errorMessage(error)}`;
      throw new Error(message, { cause: error });
    }
  }

  async #restore(command: RestoreCommand, invocation: Ref): Promise<CommandResult> {
    const appId = this.#appId;
    let result: VersionOperationResult;
    try {
      this.#services.gate.assertAcceptingOperations(appId);
      const run = () => this.#runRestore({ ...command, appId });
      // An undo writes its files itself, and a fork of the chat alone none: its project may have no repository.
      result = await (command.type === "change-turn" ||
      (command.type === "restore-to-message" && !command.restoreCodebase)
        ? run()
        : notingReplacedFiles(appId, requireRepository(appId), run));
    } catch (error) {
      const failure = this.#fail(invocation, error);
      const isOnBranch = (await recoverRepository(appId)) !== null;
      // The chat may have changed before, as when a database does not answer.
      const scopes = repositoryScopes(appId);
      if ("chatId" in command) scopes.push({ family: "chat", chatId: command.chatId });
      publishInvalidations(scopes);
      return { type: "RESTORE_FAILED", error: failure, isOnBranch };
    }
    if (result.repositoryOutcome === "target-applied") {
      if (result.codeReturn && this.#lookBegan !== null) result.codeReturn.at = this.#lookBegan;
      this.#lookBegan = null;
    }
    await this.#complete(invocation, result);
    return { type: "RESTORE_SUCCEEDED", repositoryOutcome: result.repositoryOutcome };
  }

  #runRestore(command: RestoreCommand & { appId: number }): Promise<VersionOperationResult> {
    if (command.type === "change-turn") return changeTurn(command);
    return command.type === "restore" ? revertVersion(command) : restoreToMessage(command);
  }

  #fail(invocation: Ref, error: unknown): { message: string } {
    const message = errorMessage(error);
    this.#services.presenter.publishError(invocation, message);
    return { message };
  }

  /** The operation is over only when the app runs on the other version, apart from its packages. */
  async #complete(invocation: Ref, result: VersionOperationResult): Promise<void> {
    const { gate, presenter } = this.#services;
    const appId = this.#appId;
    presenter.publishResult(invocation, result);
    const run = runningApps.get(appId);
    const { runtimeAction, changedPaths } = result;
    if (runtimeAction === "none" || gate.isFenced(appId)) return;
    if (!run || runtimeAction === "follow") {
      await showChanges(appId, changedPaths);
      return;
    }
    // A start that has yet to install the packages takes those of the new files.
    if (!run.isInstalled || run.isStopping) return;
    // The user may look at other versions while packages are installed.
    if (await installMissingPackages(appId)) return;
    try {
      await appRunController.executeExternalLifecycle({ appId, operation: "restart" });
    } catch (error) {
      const message = `The version changed, but the app could not restart: ${errorMessage(error)}`;
      presenter.publishError(invocation, message);
    }
  }
}
