/*
 * Reads the JSON that starts a sub-agent and the JSON that comes back into records for display.
 * Both parsers go field by field through the helpers for loose JSON, and the card relies on the
 * defaults set here.
 */
import { parseJson } from "#bridge/shared/json.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { asList, asRecord, asText } from "./json.ts";

/** Reads the arguments of a call that starts a sub-agent. */
export function parseSubagentInput(text: string) {
  // Either spelling of the file list is accepted; allowed_files wins, even as an empty list.
  const input = asRecord(parseJson(text));
  return {
    description:
      asText(input.description) || String(phrase("chat:transcript.cards.executingSubTask")),
    role: asText(input.role) || "executor",
    allowedFiles: asList(input.allowed_files ?? input.allowedFiles).map(asText),
  };
}

export type SubagentResult = NonNullable<ReturnType<typeof parseSubagentResult>>;

/** Returns null for a result that is plain text, such as an error of the runner. */
export function parseSubagentResult(text: string) {
  const result = asRecord(parseJson(text));
  // One of the four keys is enough. The test needs an object from asRecord, since `in` throws on a
  // primitive value.
  if (!["status", "outputs", "notes", "taskId"].some((key) => key in result)) return null;

  const { inputTokens, outputTokens, costUsd } = result;
  const [status, notes] = [asText(result.status), asText(result.notes)];
  const { resultText, errorText } = readOutputs(result.outputs);
  // Counts of 1200 and 300 give 1500. If one is missing the total is null, because half a sum
  // would pass for a whole one.
  const hasTokens = typeof inputTokens === "number" && typeof outputTokens === "number";
  return {
    status,
    notes,
    resultText,
    errorText: errorText || (status === "blocked" ? notes : ""),
    model: asText(result.model),
    tokens: hasTokens ? inputTokens + outputTokens : null,
    costUsd: typeof costUsd === "number" ? costUsd : 0,
    actionsTaken: asList(result.actionsTaken).map(asRecord),
  };
}

function readOutputs(outputs: unknown): { resultText?: string; errorText?: string } {
  if (!outputs) return {};
  // The default lets outputs itself be the text, so "done" gives the result "done". A text in
  // result is taken before error is looked at. An object in result without an error ends as JSON
  // of the whole outputs.
  const { result = outputs, error } = asRecord(outputs);
  if (typeof result === "string") return { resultText: result };
  if (error) return { errorText: asText(error) || JSON.stringify(error) };
  return { resultText: JSON.stringify(outputs, null, 2) };
}
