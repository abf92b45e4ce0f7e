/*
 * Runs one script on a worker thread and returns its result or throws what ended it. A single
 * promise gathers the possible endings: a result or error message, a spent budget, the wall clock,
 * an abort, or the failure or exit of the thread. The first one settles it and later ones change
 * nothing. Messages from the thread drive a second budget clock here, which works even when the
 * thread no longer responds.
 */
import { existsSync } from "node:fs";
import { Worker } from "node:worker_threads";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { workerFile } from "#host/core/worker-files.ts";
import { VmBudgetClock } from "./budget-clock.ts";
import {
  clampTimeout,
  maxScriptBytes,
  maxVmTimeMs,
  maxWallClockMs,
  rebuildSandboxError,
  type SandboxHostCallNotice,
  type SandboxRunResult,
  type SandboxWorkerData,
  type SandboxWorkerMessage,
  vmTimeoutError,
  wallClockError,
} from "./protocol.ts";

/** The thread gets the first chance to report that the wall clock has run out. */
const backstopGraceMs = 5_000;

export interface SandboxRunRequest extends Omit<SandboxWorkerData, "timeoutMs"> {
  timeoutMs?: number;
  abortSignal?: AbortSignal;
  onHostCall?(notice: SandboxHostCallNotice): void;
}

const internal = (message: string) => new VelkrinStudioError(message, ErrorKind.Internal);

/** By which the thread knows the encoding of old files. */
function readLocale(): Record<string, string> {
  const { LC_ALL = "", LC_NUMERIC = "", LANG = "" } = process.env;
  return { LC_ALL, LC_NUMERIC, LANG };
}

/**
 * Runs a script on a thread of its own. The host keeps the same clocks as the thread, since the
 * interpreter can't be interrupted everywhere, and a thread can always be terminated.
 */
export async function runSandboxScript({
  abortSignal,
  onHostCall,
  ...request
}: SandboxRunRequest): Promise<SandboxRunResult> {
  // Counted in UTF-8 bytes, not in characters.
  if (Buffer.byteLength(request.script) > maxScriptBytes)
    throw new VelkrinStudioError("Sandbox script is too large.", ErrorKind.Validation);
  // The listener added below would never hear of an abort that has already happened.
  abortSignal?.throwIfAborted();
  const timeoutMs = clampTimeout(request.timeoutMs, maxVmTimeMs);
  // The signal and the callback were taken out of the request above, since a function can't be
  // cloned into a thread.
  const workerData: SandboxWorkerData = { ...request, timeoutMs };
  const program = workerFile("sandbox");
  if (!existsSync(program))
    throw internal("Sandbox worker script is missing from the application build.");
  // The thread sees these three variables instead of the host's environment, and inherits none of
  // the host's Node flags.
  const worker = new Worker(program, { workerData, env: readLocale(), execArgv: [] });

  const { promise, resolve, reject } = Promise.withResolvers<SandboxRunResult>();
  const clock = new VmBudgetClock(timeoutMs, () => reject(vmTimeoutError(timeoutMs)));
  const backstop = setTimeout(
    () => reject(wallClockError(maxWallClockMs)),
    maxWallClockMs + backstopGraceMs,
  );
  const abort = () => reject(abortSignal?.reason);
  abortSignal?.addEventListener("abort", abort);

  function receive(message: SandboxWorkerMessage): void {
    switch (message.type) {
      case "vmBudgetStart":
        return clock.start();
      case "vmBudgetPause":
        return clock.pause();
      case "vmBudgetResume":
        return clock.resume();
      case "hostCall":
        return onHostCall?.(message.hostCall);
      case "result":
        return resolve(message.result);
      case "error":
        // Thrown so that the handler's `catch` rejects the run; an onHostCall that throws ends it
        // the same way.
        throw rebuildSandboxError(message.error);
      default:
        throw internal("Sandbox worker sent an unknown message.");
    }
  }
  worker.on("message", (message: SandboxWorkerMessage) => {
    try {
      receive(message);
    } catch (error) {
      reject(error);
    }
  });
  worker.on("error", reject);
  // Matters only if nothing has settled the promise yet; after a result this rejection has no
  // effect.
  worker.on("exit", (code) => {
    const how = code === 0 ? "without returning a result" : `with code ${code}`;
    reject(internal(`Sandbox worker exited ${how}.`));
  });

  try {
    return await promise;
  } finally {
    // The error listener stays, because an error event without a listener would be thrown in the
    // host.
    worker.removeAllListeners("message");
    clock.stop();
    clearTimeout(backstop);
    abortSignal?.removeEventListener("abort", abort);
    await worker.terminate();
  }
}
