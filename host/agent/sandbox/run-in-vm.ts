/*
 * Runs one script in an interpreter on the current thread, under a budget for computing and a wall
 * clock for the whole run. Either limit can end the run in two ways: through the interrupt check
 * while the script computes, or through a rejected promise while it waits. Host calls are wrapped
 * so that the budget pauses during them, and each change is reported so that another clock can
 * keep step. Long output is cut, and unless the request declines, a fuller copy is saved.
 */
import { hash } from "node:crypto";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { saveMediaFile, scriptOutputPrefix } from "#host/apps/files/save-media-file.ts";
import { truncateToUtf8Bytes } from "#bridge/shared/utf8.ts";
import { VmBudgetClock } from "./budget-clock.ts";
import { createSandboxHostCalls, type HostCalls } from "./host-calls.ts";
import { loadSandboxInterpreter } from "./interpreter.ts";
import {
  clampTimeout,
  maxWallClockMs,
  type SandboxProgress,
  type SandboxRunResult,
  type SandboxWorkerData,
  vmTimeoutError,
  wallClockError,
} from "./protocol.ts";

const maxOutputBytes = 256 * 1024;
/**
 * The saved copy has a limit too, so an enormous output isn't kept whole.
 */
const maxSavedBytes = 10 * 1024 * 1024;

type Report = (progress: SandboxProgress) => void;

interface VmRunRequest extends SandboxWorkerData {
  /**
   * Goes through clampTimeout: 50.9 becomes 50, and leaving it out gives maxWallClockMs.
   */
  wallClockTimeoutMs?: number;
  /** In place of the host calls that read the app's files. */
  capabilities?: HostCalls;
}

/** Runs a script on the calling thread, which it blocks while the script computes. */
export async function runSandboxScriptInVm(
  request: VmRunRequest,
  report: Report,
): Promise<SandboxRunResult> {
  const { appPath, script, timeoutMs } = request;
  const wallClockMs = clampTimeout(request.wallClockTimeoutMs, maxWallClockMs);
  // Neither clock counts the loading of the interpreter.
  let deadline = Infinity;
  const timeout = Promise.withResolvers<never>();
  const clock = new VmBudgetClock(timeoutMs, () => timeout.reject(vmTimeoutError(timeoutMs)));
  // Reads the time itself, because no timer fires while the script blocks this thread.
  const isOverdue = () => performance.now() >= deadline;

  const hostCalls =
    request.capabilities ??
    createSandboxHostCalls(appPath, (hostCall) => report({ type: "hostCall", hostCall }));
  const interpret = await loadSandboxInterpreter(
    wrapHostCallsWithBudget(hostCalls, clock, report),
    () => clock.isSpent || isOverdue(),
  );

  deadline = performance.now() + wallClockMs;
  const wallClock = setTimeout(() => timeout.reject(wallClockError(wallClockMs)), wallClockMs);
  clock.start();
  report({ type: "vmBudgetStart" });
  let output: string;
  try {
    output = await Promise.race([interpret(script), timeout.promise]);
  } catch (error) {
    // An interrupted script fails with the engine's own error, so the clocks are asked for the
    // real cause, the wall clock first.
    if (isOverdue()) throw wallClockError(wallClockMs);
    throw clock.isSpent ? vmTimeoutError(timeoutMs) : error;
  } finally {
    clearTimeout(wallClock);
    clock.stop();
  }

  const value = truncateToUtf8Bytes(output, maxOutputBytes, "");
  const result = { value, truncated: value.length < output.length, executionMs: clock.elapsedMs };
  if (!result.truncated || request.persistFullOutput === false) return result;
  return { ...result, fullOutputPath: await persistSandboxOutput(appPath, output) };
}

function wrapHostCallsWithBudget(
  calls: HostCalls,
  clock: VmBudgetClock,
  report: Report,
): HostCalls {
  const wrap =
    (call: HostCalls[string]) =>
    async (...args: unknown[]) => {
      clock.pause();
      report({ type: "vmBudgetPause" });
      try {
        // Without `await`, `finally` would resume the budget before the call has ended.
        if (!clock.isSpent) return await call(...args);
        const message = "Sandbox script timed out before host call execution.";
        throw new VelkrinStudioError(message, ErrorKind.External);
      } finally {
        report({ type: "vmBudgetResume" });
        clock.resume();
      }
    };
  return Object.fromEntries(Object.entries(calls).map(([name, call]) => [name, wrap(call)]));
}

async function persistSandboxOutput(appPath: string, output: string): Promise<string> {
  // The name follows from the whole output, so equal outputs share one name.
  const name = `${scriptOutputPrefix}${hash("sha256", output).slice(0, 16)}.txt`;
  const { fullPath } = await saveMediaFile(
    appPath,
    name,
    truncateToUtf8Bytes(output, maxSavedBytes, ""),
  );
  return fullPath;
}
