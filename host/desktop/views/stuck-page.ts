import { withTimeLimit } from "#host/base/time-limit.ts";
import type { ProtocolSession } from "../browser/protocol-client.ts";

const longestSilenceMs = 2_000;

/**
 * A page in an endless loop keeps the next one from ever loading. Call this before a navigation:
 * once that has started, no command reaches the old page any more.
 */
export async function interruptIfStuck(page: ProtocolSession): Promise<void> {
  const reply = page.send("Runtime.evaluate", { expression: "" }).catch(() => {});
  const replies = () =>
    withTimeLimit(reply, longestSilenceMs).then(
      () => true,
      () => false,
    );
  if (await replies()) return;

  // Either is refused when there is nothing to end.
  void Promise.allSettled([
    page.send("Runtime.terminateExecution"),
    page.send("Page.handleJavaScriptDialog", { accept: false }),
  ]);
  if (await replies()) return;

  // A loop of alerts ends only with its process.
  page.send("Page.crash").catch(() => {});
  await replies();
}
