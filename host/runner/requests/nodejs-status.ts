/*
 * Connects the requests for Node's status, its path and a reload of the search path directly to
 * the functions that answer them. Test builds get one more handler, which pretends that Node is
 * installed or missing.
 */
import { z } from "zod";
import { systemContracts } from "#bridge/contracts/system.ts";
import { addHandler } from "#bridge/host/handlers.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { refreshNodeSearchPath } from "../node/search-path.ts";
import { getNodejsStatus, getNodePath, pretendNodejsStatus } from "../node/status.ts";

export function registerNodejsStatusHandlers(): void {
  registerContractHandler(systemContracts.getNodejsStatus, getNodejsStatus);
  registerContractHandler(systemContracts.getNodePath, getNodePath);
  registerContractHandler(systemContracts.reloadEnvPath, refreshNodeSearchPath);
  // Everything below exists in test builds only.
  if (buildMode() !== "test") return;
  addHandler("test:set-node-mock", (_event, input) => {
    const { installed } = z.object({ installed: z.boolean() }).parse(input);
    pretendNodejsStatus(installed ? "installed" : "missing");
  });
}
