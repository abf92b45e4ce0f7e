import { withTimeLimit } from "#host/base/time-limit.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";

const longestSilenceMs = 2_000;

/**
 * A page in an endless loop keeps the next one from ever loading. Call this before a navigation:
 * once that has started, no command reaches the old page any more.
 */
export async function endIfStuck(page: ProtocolSession): Promise<void> {
  if (await interruptIfStuck(page, longestSilenceMs)) return;
  // A loop of alerts ends only with its process.
  page.send("Page.crash").catch(() => {});
  await answers(page, longestSilenceMs);
}

/** Resolves to whether the page answers, or has gone. */
export async function interruptIfStuck(
  page: ProtocolSession,
  patienceMs: number,
): Promise<boolean> {
  if (await answers(page, patienceMs)) return true;
  // Either is refused when there is nothing to end.
  void Promise.allSettled([
    page.send("Runtime.terminateExecution"),
    page.send("Page.handleJavaScriptDialog", { accept: false }),
  ]);
  return answers(page, longestSilenceMs);
}

const answers = (page: ProtocolSession, limitMs: number): Promise<boolean> =>
  withTimeLimit(
    page.send("Runtime.evaluate", { expression: "" }).catch(() => {}),
    limitMs,
  ).then(
    () => true,
    () => false,
  );
