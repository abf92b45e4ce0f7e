import { withTimeLimit } from "#host/base/time-limit.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";

const longestSilenceMs = 2_000;
const longestCrashMs = 30_000;

/**
 * A page in an endless loop keeps the next one from ever loading. Call this before a navigation:
 * once that has started, no command reaches the old page any more.
 */
export async function endIfStuck(page: ProtocolSession): Promise<void> {
  if (await answers(page, longestSilenceMs)) return;
  // Refused when there is no dialog.
  page.send("Page.handleJavaScriptDialog", { accept: false }).catch(() => {});
  if (await interrupt(page)) return;
  // A loop of alerts ends only with its process, which would take a load along that has begun before.
  const { promise: crashed, resolve } = Promise.withResolvers<void>();
  const stop = page.on("Inspector.targetCrashed", resolve);
  page.send("Page.crash").catch(resolve);
  await withTimeLimit(crashed, longestCrashMs).catch(() => {});
  stop();
}

export async function interruptIfStuck(page: ProtocolSession, patienceMs: number): Promise<void> {
  if (!(await answers(page, patienceMs))) await interrupt(page);
}

function interrupt(page: ProtocolSession): Promise<boolean> {
  page.send("Runtime.terminateExecution").catch(() => {});
  return answers(page, longestSilenceMs);
}

/** Resolves to true for a page that has gone, too. */
const answers = (page: ProtocolSession, limitMs: number): Promise<boolean> =>
  withTimeLimit(
    page.send("Runtime.evaluate", { expression: "" }).catch(() => {}),
    limitMs,
  ).then(
    () => true,
    () => false,
  );
