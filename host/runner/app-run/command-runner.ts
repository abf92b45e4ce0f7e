import { toWireError } from "#bridge/shared/machines/wire-error.ts";
import type { CommandRunner } from "#host/machines/definition.ts";
import type { AppRuntimeService } from "../servers/runtime-service.ts";
import { endRecording } from "../servers/test-environment.ts";
import { AppRunOutputSink } from "./output-sink.ts";
import type { AppRunCommand, AppRunEvent, AppRunTypes } from "./state.ts";

export type AppRuntime = Pick<
  AppRuntimeService,
  "start" | "restart" | "stop" | "cancelStarts" | "waitForReady" | "isRunning" | "cleanup"
>;

/** Windows clear their console when they receive one of the last two. */
const startMessages = {
  run: "Connecting to app...",
  restart: "Restarting app...",
  rebuild: "Rebuilding app after pnpm install...",
};

/** Whether this line of an app's log begins the output of another start. */
export const isStartMessage = (message: string): boolean =>
  Object.values(startMessages).includes(message);

export function createAppRunCommandRunner(runtime: AppRuntime): CommandRunner<AppRunTypes> {
  return async (command, send) => {
    const { invocationRef } = command;
    if (command.type === "reload") send({ type: "RELOAD_COMPLETED", invocationRef });
    else if (command.type === "start") send(await start(runtime, command, send));
    else send(await stop(runtime, command));
  };
}

async function start(
  runtime: AppRuntime,
  command: Extract<AppRunCommand, { type: "start" }>,
  send: (event: AppRunEvent) => void,
): Promise<AppRunEvent> {
  const { invocationRef, requestId, operation } = command;
  const appId = invocationRef.entityKey;
  const output = new AppRunOutputSink(invocationRef, send);
  // A start may find the server running, as after one that has waited too long for it.
  if (operation !== "run" || !runtime.isRunning(appId)) {
    const message = startMessages[operation];
    output.enqueue({ type: "info", message, timestamp: command.startedAt });
  }
  try {
    if (operation === "run") {
      await runtime.start({ appId, output });
    } else {
      runtime.cancelStarts(appId);
      endRecording(appId);
      await runtime.restart({ appId, output, ...command.options });
    }
    // A server that the start has taken over may not be ready yet.
    await runtime.waitForReady(appId);
    return { type: "PROCESS_SPAWNED", invocationRef, requestId };
  } catch (failure) {
    const [error, runtimeMayBeLive] = [toWireError(failure), runtime.isRunning(appId)];
    return { type: "PROCESS_FAILED", invocationRef, requestId, error, runtimeMayBeLive };
  }
}

async function stop(
  runtime: AppRuntime,
  { invocationRef, requestId }: Extract<AppRunCommand, { type: "stop" }>,
): Promise<AppRunEvent> {
  try {
    endRecording(invocationRef.entityKey);
    await runtime.stop(invocationRef.entityKey);
    return { type: "PROCESS_STOPPED", invocationRef, requestId };
  } catch (failure) {
    return { type: "PROCESS_STOP_FAILED", invocationRef, requestId, error: toWireError(failure) };
  }
}
