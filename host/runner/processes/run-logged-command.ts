/*
 * Runs a command through spawnBuffered, passes its output to the log as it arrives, and turns the
 * ways it can end badly into a VelkrinStudioError. A failed spawn is translated in the catch
 * handler, while timeouts, cancellation, signals and exit codes come back as a result that
 * failureReason sorts. Both paths build their message with withOutput, so the caller gets stdout
 * and stderr along with the reason.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { AppCommand } from "#host/apps/upgrades/toolchain.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  type BufferedProcessResult,
  BufferedProcessSpawnError,
  defaultCommandTimeoutMs,
  spawnBuffered,
} from "#host/base/spawn-buffered.ts";
import { managedPnpmEnv } from "./managed-tools.ts";
import { formatCommandLine } from "./spawn-command.ts";

const log = createLogger("simpleSpawn");

export interface LoggedCommand extends AppCommand {
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** Runs a command in a project and logs its output. A failure's message holds the tool's own words. */
export async function runLoggedCommand({
  command,
  args,
  successMessage,
  errorPrefix,
  failureOutput,
  env = managedPnpmEnv(),
  timeoutMs = defaultCommandTimeoutMs,
  ...options
}: LoggedCommand): Promise<void> {
  const commandLine = formatCommandLine(command, args);
  log.info(`Running: ${commandLine}`);
  const result = await spawnBuffered({
    ...options,
    command,
    args,
    env,
    timeoutMs,
    captureOutputOnSuccess: failureOutput !== undefined,
    onStdout: (text) => log.info(text),
    onStderr: (text) => log.error(text),
  }).catch((error: unknown) => {
    // Only a failed spawn is translated here; other rejections pass through unchanged.
    if (!(error instanceof BufferedProcessSpawnError)) throw error;
    log.error(`Failed to spawn command: ${commandLine}`, error);
    const message = withOutput(`Failed to spawn command: ${error.message}`, error);
    throw new VelkrinStudioError(message, ErrorKind.External, { cause: error });
  });

  // Catches tools that print an error yet exit with 0. Without a pattern this is null, and the
  // exit status alone decides.
  const printedFailure = failureOutput?.test(result.stdout + result.stderr)
    ? "reported an error"
    : null;
  // The process's own reason comes first: exit code 2 with matching output reads "exit code 2".
  const reason = failureReason(result, timeoutMs) ?? printedFailure;
  if (reason === null) {
    log.info(successMessage);
    return;
  }
  log.error(`${errorPrefix}, ${reason}`);
  throw new VelkrinStudioError(
    withOutput(`${errorPrefix} (${reason})`, result),
    result.aborted ? ErrorKind.UserCancelled : ErrorKind.External,
  );
}

/**
 * Null means success. Timeout and cancellation are tested first, because a process stopped for
 * either may also carry a signal, which would hide the real cause.
 */
function failureReason(result: BufferedProcessResult, timeoutMs: number): string | null {
  if (result.timedOut) return `timed out after ${timeoutMs} ms`;
  if (result.aborted) return "was cancelled";
  if (result.signal) return `terminated by signal ${result.signal}`;
  return result.code === 0 ? null : `exit code ${result.code}`;
}

function withOutput(message: string, { stdout, stderr }: { stdout: string; stderr: string }) {
  return `${message}\n\nSTDOUT:\n${stdout}\n\nSTDERR:\n${stderr}`;
}
