import { browserEvents } from "#bridge/contracts/browser.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { untilAborted, withTimeLimit } from "#host/base/time-limit.ts";
import { withAutomationProgress } from "../progress.ts";
import type { OperationArgs } from "../vocabulary.ts";
import { type EmbeddedOperationName, embeddedOperations } from "./operations.ts";
import type { BrowserSession } from "./sessions.ts";

export const failurePrefix = "Browser automation failed:";

/** A server may never reply, and a script's promise may never settle. */
const longestOperationMs = 90_000;

/** Returns the operation's result or a failure text, and tells the session's window of both ends. */
export async function executeEmbeddedBrowserOperation(
  { view, window }: BrowserSession,
  tool: EmbeddedOperationName,
  args: OperationArgs,
  abortSignal?: AbortSignal,
): Promise<unknown> {
  try {
    return await withAutomationProgress(
      { tool, args },
      (event) => safeSend(window, browserEvents.automation.channel, event),
      () => {
        const work = embeddedOperations[tool](view, args);
        const limited = withTimeLimit(work, longestOperationMs, "The page did not respond.");
        return abortSignal ? untilAborted(limited, abortSignal) : limited;
      },
    );
  } catch (error) {
    return `${failurePrefix} ${errorMessage(error)}`;
  }
}
