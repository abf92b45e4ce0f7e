import {
  type AppRunIntent,
  type AppRunKey,
  type AppRunSnapshot,
  appRunWindowMachine,
} from "#bridge/shared/machines/app-run.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";

const { protocolVersion, unavailableSnapshot } = appRunWindowMachine.remote;

/** A host that accepts every intent for the run of app 1; the test says what comes of it. */
export class TestRunHost extends TestMachineHost<AppRunSnapshot> {
  constructor() {
    super((key) => unavailableSnapshot(key as AppRunKey));
  }

  intents(): AppRunIntent[] {
    return this.dispatched.map(({ encodedEvent }) => encodedEvent as AppRunIntent);
  }

  setRun(fields: Partial<AppRunSnapshot>): void {
    this.change({ protocolVersion, machineId: "app_run", encodedKey: { appId: 1 } }, () => fields);
  }

  /** Ends the operation of the latest intent. */
  settle(outcome: "succeeded" | "failed", fields: Partial<AppRunSnapshot> = {}): void {
    const operationId = this.intents().at(-1)?.operationId ?? "";
    this.setRun({ lastSettlement: { operationId, kind: "run", outcome }, ...fields });
  }
}
