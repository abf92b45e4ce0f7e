/*
 * Reports the course of a browser operation to whoever listens, without changing its outcome: the
 * caller gets the same result or the same error as from the work itself. What goes into the
 * "completed" event is picked from the result by type, so an odd shape leaves details out.
 */
import type { BrowserAutomationEvent } from "#bridge/contracts/browser.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isRecord } from "#bridge/shared/json.ts";
import type { OperationArgs } from "./vocabulary.ts";

const mostElements = 80;

/** Runs an operation between its "started" event and exactly one "completed" or "failed" event. */
export async function withAutomationProgress(
  { tool, args }: { tool: string; args: OperationArgs },
  emit: (event: BrowserAutomationEvent) => void,
  work: () => Promise<unknown>,
  describeFailure: (error: unknown) => string = errorMessage,
): Promise<unknown> {
  const report = (phase: BrowserAutomationEvent["phase"], details = {}) =>
    emit({ phase, tool, args, ...details, timestamp: Date.now() });
  report("started");
  try {
    const result = await work();
    report("completed", resultDetails(tool, result));
    return result;
  } catch (error) {
    report("failed", { message: describeFailure(error) });
    throw error;
  }
}

/** A result comes from a web page or from the extension, so it may have any shape. */
function resultDetails(tool: string, result: unknown): Partial<BrowserAutomationEvent> {
  const { url, elements } = isRecord(result) ? result : {};
  // Only the end of the name is compared, so a prefix before read_page does no harm.
  const isReading = tool.endsWith("read_page") && Array.isArray(elements);
  return {
    ...(typeof url === "string" && { url }),
    ...(isReading && { elements: mappedElements(elements) }),
  };
}

function mappedElements(entries: unknown[]) {
  // An entry without a numeric index gets -1 and drops out before the cut: of 100 entries, 30 of
  // them without a number, 70 are reported.
  return entries
    .filter(isRecord)
    .map(({ index, tag, text }) => ({
      index: typeof index === "number" ? index : -1,
      tag: typeof tag === "string" ? tag : "element",
      text: typeof text === "string" ? text : "",
    }))
    .filter(({ index }) => index >= 0)
    .slice(0, mostElements);
}
