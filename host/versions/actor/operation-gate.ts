import { preconditionError } from "#bridge/shared/errors.ts";
import { AppOperationGate } from "#host/apps/operation-gate.ts";

export class VersionOperationGate extends AppOperationGate {
  /** The apps whose checkpoint is being compared with their repository. */
  readonly reconciling = new Set<number>();

  assertReadyForIntent(appId: number): void {
    this.assertAcceptingOperations(appId);
    if (!this.reconciling.has(appId)) return;
    throw preconditionError("Version preview is reconciling after restart");
  }
}
