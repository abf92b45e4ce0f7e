import { browserEvents } from "#bridge/contracts/browser.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { untilAborted, withTimeLimit } from "#host/base/time-limit.ts";
import { withAutomationProgress } from "../progress.ts";
import type { OperationArgs } from "../vocabulary.ts";
import { type EmbeddedOperationName, embeddedOperations } from "./operations.ts";
import type { BrowserSession } from "./sessions.ts";

/** A server may never reply, and a script's promise may never settle. */
const longestOperationMs = 90_000;

/** Tells the session's window of both ends of the operation. */
export function executeEmbeddedBrowserOperation(
  { view, window }: BrowserSession,
  tool: EmbeddedOperationName,
  args: OperationArgs,
  abortSignal?: AbortSignal,
): Promise<unknown> {
  return withAutomationProgress(
    { tool, args },
    (event) => safeSend(window, browserEvents.automation.channel, event),
    () => {
      const work = embeddedOperations[tool](view, args);
      const limited = withTimeLimit(work, longestOperationMs, "The page did not respond.");
      return abortSignal ? untilAborted(limited, abortSignal) : limited;
    },
  );
}
