/*
 * Translates run, restart and stop requests into dispatches to the app run controller, and answers
 * which port conflict an app has. Each dispatch carries an operation id and a start time, and the
 * request waits until it has settled.
 */
import { randomUUID } from "node:crypto";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { appRunController } from "../app-run/controller.ts";
import { findPortConflict } from "../servers/port-conflicts.ts";

/**
 * Keeps the caller's id if there is one, so both sides name the same operation; an undefined id
 * gets a random one.
 */
const begun = (operationId: string = randomUUID()) => ({ operationId, startedAt: Date.now() });

/** Starts, restarts and stops an app for callers that don't watch its machine. */
export function registerRunHandlers(): void {
  registerContractHandler(appContracts.runApp, async (_event, { appId, invocationRef }) => {
    await appRunController.dispatchStart(appId, begun(invocationRef?.operationId));
  });

  registerContractHandler(appContracts.restartApp, async (_event, input) => {
    // Both options must be asked for; a plain restart sends false for each.
    const { appId, invocationRef, removeNodeModules = false, recreateSandbox = false } = input;
    const restart = { ...begun(invocationRef?.operationId), removeNodeModules, recreateSandbox };
    await appRunController.dispatchRestart(appId, restart);
  });

  registerContractHandler(appContracts.findPortConflict, (_event, { appId }) =>
    findPortConflict(appId),
  );

  registerContractHandler(appContracts.stopApp, async (_event, { appId }) => {
    const run = appRunController.getRunState(appId);
    // Stopping an idle app succeeds without doing anything.
    if (run.type === "idle") return;
    // The stop has an id of its own and names the run it is meant to end.
    const stop = { ...begun(), activeInvocationRef: run.invocationRef };
    await appRunController.dispatchStop(appId, stop);
  });
}
