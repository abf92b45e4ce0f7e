import type { Subsystem } from "#host/machines/subsystem.ts";
import { disposeConnectionFlows } from "./connection-flows/flows.ts";
import { registerConnectionFlowHandlers } from "./connection-flows/requests.ts";

/** The outside services that an app is connected to, and the sign-ins to them. */
export function createCloudSubsystem(): Subsystem {
  return {
    registerHandlers() {
      registerConnectionFlowHandlers();
    },
    cleanupSteps: [{ name: "connection-flows", run: disposeConnectionFlows }],
  };
}
