import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import type { GitHubOpInvocationRef } from "#bridge/shared/machines/github-ops.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import {
  appOperationCoordinator,
  type AppOperationRequest,
} from "#host/apps/operation-coordinator.ts";
import type { AppOperationGate } from "#host/apps/operation-gate.ts";
import { gitErrorCodeOf } from "#host/git/errors.ts";
import { isMergeInProgress, isRebaseInProgress } from "#host/git/merges.ts";
import { assertNoAnswerBegun } from "#host/chat/turns/running-streams.ts";
import type { MachineContext } from "#host/machines/definition.ts";
import { readPosition } from "#host/git/position.ts";
import { tellRunningApp } from "#host/runner/servers/tell-running-app.ts";
import { log } from "../log.ts";
import { acceptResolvedConflicts, listOpenConflicts } from "../repository/conflicts.ts";
import { sanitizeGitHubOpError } from "./error-text.ts";
import { claimsOf, endsPreview, performGitHubOp } from "./operations.ts";
import { currentVerification } from "./reduce-conflicts.ts";
import type { GitHubOpsCommand, GitHubOpsHostEvent, GitHubOpsTypes } from "./state.ts";
import type { GitHubOpsToastPresenter } from "./toast-presenter.ts";

export interface GitHubOpsServices {
  gate: AppOperationGate;
  toasts: GitHubOpsToastPresenter;
  /** Ends a preview of an earlier version. */
  returnToBranch(appId: number): Promise<void>;
}

export const claimTimer = "conflict-resolution-claim";
const claimLifetimeMs = 30_000;

type CommandOf<Type> = Extract<GitHubOpsCommand, { type: Type }>;
type Probe = CommandOf<keyof typeof probeFailures>;

const probeFailures = {
  "probe-git-state": "Could not refresh the repository state",
  "probe-conflicts": "Could not check the repository for merge conflicts",
};

/**
 * Runs the commands of one app's actor. It reports through the actor's own `send`: the one that
 * comes with a command would drop a result once the user has dismissed a banner.
 */
export class GitHubOpsCommandRunner {
  readonly #context: MachineContext<GitHubOpsTypes>;
  readonly #services: GitHubOpsServices;
  readonly #appId: number;
  /** Only the newest probe of each type counts, and none that began before an operation. */
  readonly #newestProbes = new Map<Probe["type"], Probe>();

  constructor(context: MachineContext<GitHubOpsTypes>, services: GitHubOpsServices) {
    this.#context = context;
    this.#services = services;
    this.#appId = context.key.appId;
  }

  async run(command: GitHubOpsCommand): Promise<void> {
    switch (command.type) {
      case "run-op":
        return this.#runOperation(command);
      case "probe-git-state":
      case "probe-conflicts":
        return this.#probe(command);
      case "refresh-app":
        return this.#refreshApp();
      case "notify-error":
        return this.#showError(command.invocationRef, command.message);
      default:
        return this.#scheduleClaimExpiry(command.claimId);
    }
  }

  #scheduleClaimExpiry(claimId: string): void {
    const context = this.#context;
    const expired = () => ({ type: "CONFLICT_RESOLUTION_CLAIM_EXPIRED", claimId }) as const;
    context.timers.replace(claimTimer, claimId, claimLifetimeMs, expired, (event) =>
      context.send(event),
    );
  }

  async #runOperation({ op, invocationRef }: CommandOf<"run-op">): Promise<void> {
    if (!invocationRef) return;
    this.#newestProbes.clear();
    const end = () => ({ op, invocationRef, rebaseInProgress: this.#isRebaseInProgress() });
    const readTree = async () =>
      (await readPosition(folderOfApp(this.#appId)).catch(() => null))?.tree;
    const tree = await readTree();
    let note: string | void;
    try {
      // Else it would first wait for a command of the agent.
      if (op.type === "switch") assertNoAnswerBegun(this.#appId, "switch branches");
      if (endsPreview(op)) await this.#services.returnToBranch(this.#appId);
      note = await this.#holding(claimsOf(this.#appId, op.type), () =>
        performGitHubOp(this.#appId, op),
      );
    } catch (error) {
      log.warn(`Operation "${op.type}" of app ${this.#appId} failed:`, error);
      const message = sanitizeGitHubOpError(error, "GitHub operation failed");
      const failure = { code: gitErrorCodeOf(error), message };
      this.#context.send({ type: "OP_FAILED", ...end(), failure });
      return;
    } finally {
      // Also after a failure: a push may have pulled first, and a conflict leaves merged files.
      if ((await readTree()) !== tree) tellRunningApp({ appId: this.#appId, fullSync: true });
    }
    this.#context.send({ type: "OP_SUCCEEDED", ...end(), ...(note && { note }) });
  }

  async #probe(probe: Probe): Promise<void> {
    this.#newestProbes.set(probe.type, probe);
    const isNewest = () => this.#newestProbes.get(probe.type) === probe;
    try {
      const result = await this.#readRepository(probe);
      if (isNewest()) this.#context.send(result);
    } catch (error) {
      if (isNewest()) this.#reportProbeFailure(probe, error);
    }
  }

  async #readRepository({
    type,
    invocationRef,
    verificationAttempt,
  }: Probe): Promise<GitHubOpsHostEvent> {
    const appId = this.#appId;
    this.#services.gate.assertAcceptingOperations(appId);
    // An abort has to name the invocation, also when no operation of ours caused the state.
    const recoveryInvocationRef = invocationRef ?? {
      kind: "github-operation",
      entityKey: appId,
      operationId: this.#context.ids.next("github-operation:recovery"),
    };
    const end = () => ({
      recoveryInvocationRef,
      verificationAttempt,
      rebaseInProgress: this.#isRebaseInProgress(),
    });
    if (type === "probe-conflicts") {
      const path = folderOfApp(appId);
      const files = await listOpenConflicts(path);
      return { type: "CONFLICTS", files, mergeInProgress: isMergeInProgress({ path }), ...end() };
    }
    if (verificationAttempt) {
      const accept = () => acceptResolvedConflicts(folderOfApp(appId));
      await this.#holding(claimsOf(appId, "verify-resolution"), accept);
      this.#refreshApp();
    }
    return { type: "GIT_STATE", ...end() };
  }

  #isRebaseInProgress = () => isRebaseInProgress({ path: folderOfApp(this.#appId) });

  #reportProbeFailure(probe: Probe, error: unknown): void {
    log.warn(`${probeFailures[probe.type]} of app ${this.#appId}:`, error);
    const message = sanitizeGitHubOpError(error, probeFailures[probe.type]);
    const verificationAttempt = currentVerification(this.#context.getSnapshot().state);
    if (!verificationAttempt) this.#showError(probe.invocationRef, message);
    else if (verificationAttempt === probe.verificationAttempt)
      this.#context.send({ type: "CONFLICT_VERIFICATION_FAILED", verificationAttempt, message });
    if (probe.type === "probe-conflicts" && probe.settleOnError)
      this.#context.send({
        type: "CONFLICTS",
        files: [],
        mergeInProgress: false,
        rebaseInProgress: false,
      });
  }

  async #holding<T>(claims: AppOperationRequest, work: () => Promise<T>): Promise<T> {
    const { gate } = this.#services;
    gate.assertAcceptingOperations(this.#appId);
    return appOperationCoordinator.run(claims, () => {
      // A deletion may have begun while this waited.
      gate.assertAcceptingOperations(this.#appId);
      return work();
    });
  }

  #refreshApp(): void {
    const families = ["branches", "versions", "uncommitted-files", "app"] as const;
    const scopes = families.map((family) => ({ family, appId: this.#appId }));
    publishInvalidations([...scopes, { family: "apps" }]);
  }

  #showError(invocationRef: GitHubOpInvocationRef | null, message: string): void {
    this.#services.toasts.showError(this.#appId, invocationRef?.operationId, message);
  }
}
