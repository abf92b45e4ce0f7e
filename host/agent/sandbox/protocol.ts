import { clamp } from "#bridge/shared/clamp.ts";
import {
  ErrorKind,
  errorMessage,
  isErrorKind,
  isVelkrinStudioError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";

export const maxScriptBytes = 128 * 1024;
/** Time in the interpreter; host calls don't count. */
export const maxVmTimeMs = 60_000;
export const maxWallClockMs = 300_000;

/** What the thread of one run starts with. */
export interface SandboxWorkerData {
  appPath: string;
  script: string;
  timeoutMs: number;
  /** False keeps no copy of an output that is too long. */
  persistFullOutput?: boolean;
}

export interface SandboxRunResult {
  value: string;
  truncated: boolean;
  fullOutputPath?: string;
  executionMs: number;
}

export interface SandboxHostCallNotice {
  name: "read_file" | "list_files" | "file_stats";
  path?: string;
}

export type SandboxProgress =
  | { type: "vmBudgetStart" | "vmBudgetPause" | "vmBudgetResume" }
  | { type: "hostCall"; hostCall: SandboxHostCallNotice };

/** From the thread to the host; a result or an error is the last one. */
export type SandboxWorkerMessage =
  | SandboxProgress
  | { type: "result"; result: SandboxRunResult }
  | { type: "error"; error: SandboxErrorRecord };

export interface SandboxErrorRecord {
  name?: string;
  message: string;
  kind?: string;
  stack?: string;
}

export function serializeSandboxError(error: unknown): SandboxErrorRecord {
  if (!(error instanceof Error)) return { message: errorMessage(error) };
  const { name, message, stack } = error;
  return { name, message, stack, kind: isVelkrinStudioError(error) ? error.kind : undefined };
}

export function rebuildSandboxError({ name, message, kind, stack }: SandboxErrorRecord): Error {
  const error = isErrorKind(kind) ? new VelkrinStudioError(message, kind) : new Error(message);
  return Object.assign(error, { name: name ?? error.name, stack: stack ?? error.stack });
}

/** Whole milliseconds from 1 to `max`, which is also the default. */
export function clampTimeout(ms: number | undefined, max: number): number {
  return ms === undefined || !Number.isFinite(ms) ? max : clamp(Math.floor(ms), 1, max);
}

export const vmTimeoutError = (ms: number) =>
  new VelkrinStudioError(
    `Sandbox script timed out after ${ms}ms of VM execution.`,
    ErrorKind.External,
  );

export const wallClockError = (ms: number) =>
  new VelkrinStudioError(`Sandbox host execution timed out after ${ms}ms.`, ErrorKind.External);
