/*
 * Runs the dependency analysis in a child process, so that a hang or an exhausted heap there does
 * not take the host down. The request goes out over the IPC channel, and the first message back is
 * the scope. Every failure ends as a scope of all functions, with the cause in the log.
 */
import { once } from "node:events";
import { createLogger } from "#host/base/logging.ts";
import { startProcess } from "#host/base/processes.ts";
import { workerFile } from "#host/core/worker-files.ts";
import { exclusiveWorkerSlot } from "#host/runner/processes/exclusive-worker-slot.ts";
import type { DependencyAnalysisRequest, SupabaseDeployScope } from "./import-graph.ts";

const logger = createLogger("supabase_utils");

const timeoutMs = 60_000;

/** Never fails: a failed analysis only costs a deploy of all functions. */
export async function analyzeSupabaseDeployScope(
  request: DependencyAnalysisRequest,
): Promise<SupabaseDeployScope> {
  try {
    return await exclusiveWorkerSlot.runExclusive("supabase-dependency-analysis", () =>
      runWorker(request),
    );
  } catch (error) {
    logger.warn("Supabase dependency analysis failed; deploying all functions", error);
    return { kind: "all", reason: "dependency_analysis_failed" };
  }
}

/** Ends only when the process is gone, so it never stays resident in the slot. */
async function runWorker(request: DependencyAnalysisRequest): Promise<SupabaseDeployScope> {
  const child = startProcess(process.execPath, [workerFile("supabase-dependency-analysis")], {
    stdio: ["ignore", "ignore", "pipe", "ipc"],
    timeout: timeoutMs,
    killSignal: "SIGKILL",
  });
  let scope: SupabaseDeployScope | undefined;
  child.stderr?.setEncoding("utf8").on("data", (text: string) => logger.warn(text.trimEnd()));
  child.once("message", (reply: SupabaseDeployScope) => {
    scope = reply;
    // The reply is all that is wanted, so the process need not end by itself. This also sets
    // child.killed, which is why the scope has to be checked before that flag below.
    child.kill("SIGKILL");
  });
  child.send(request);
  // Rejects as well if the child emits an error, for example because it could not be started.
  await once(child, "close");
  if (scope) return scope;

  // Without a reply, the kill can only have come from the timeout.
  if (child.killed)
    throw new Error(`Supabase dependency analysis timed out after ${timeoutMs / 1000}s`);
  // The engine aborts the process when its heap is used up.
  if (child.signalCode === "SIGABRT") {
    throw new Error(
      "Supabase dependency analysis ran out of memory. This can happen with very large apps.",
    );
  }
  const code = child.exitCode ?? child.signalCode;
  throw new Error(`Supabase dependency analysis worker exited with code ${code} before replying`);
}
