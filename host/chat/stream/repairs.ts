import type { ModelMessage } from "ai";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { isTurboEditsV2Enabled } from "#bridge/shared/settings-record.ts";
import { createLogger } from "#host/base/logging.ts";
import { dryRunSearchReplaceTags } from "../applier/dry-run.ts";
import { hasUnclosedWriteTag, stripThinkingAndProblemReports } from "../history/text.ts";
import type { ChatServices } from "../records/services.ts";
import { assembleContext } from "./context.ts";
import { type CallEnd, ModelCalls } from "./model-calls.ts";
import { ResponseWriter } from "./response-writer.ts";
import type { TurnResult } from "./turn-events.ts";
import type { Turn } from "./turn.ts";

const logger = createLogger("chat_stream_handlers");

const maxAttempts = 2;

/** What the model's part of a turn adds to its result. */
export type AnswerEnd = Pick<TurnResult, "error" | "warningMessages" | "pausePromptQueue">;

/** Each repair receives how the last call ended, and returns that or the end of its own last call. */
type Repair = (turn: Turn, model: ModelCalls, end: CallEnd) => Promise<CallEnd>;

/** Streams the model's answer, and asks again where it does not apply or stops too early. */
export async function streamModelAnswer(services: ChatServices, turn: Turn): Promise<AnswerEnd> {
  const { answer } = turn;
  const writer = new ResponseWriter(answer);
  const model = new ModelCalls(turn, await assembleContext(services, turn, writer), writer);
  await turn.filesSaved;
  let end = await model.call();
  for (const repair of [repairSearchReplace, continueUnclosedWrite, continueTodos])
    if (!turn.toolReports.endedTurn) end = await repair(turn, model, end);

  if ("error" in end) return { error: end.error };
  if (end.kind === "step-limit") {
    answer.append(`\n${formatResponseTag("step-limit", { steps: end.steps, limit: end.steps })}`);
    return { pausePromptQueue: true };
  }
  return hasUnclosedWriteTag(answer.text)
    ? { warningMessages: ["The answer ended in the middle of a file, which was not written."] }
    : {};
}

const canGoOn = ({ kind }: CallEnd) => kind === "finished" || kind === "cut-off";

const searchReplaceInstructions = [
  "Read the latest version of the file with `velkrin-studio-read`, then retry the search and replace.",
  "Make the changes with `velkrin-studio-write` tags instead.",
];

const repairSearchReplace: Repair = async ({ answer, inFolder, settings }, model, end) => {
  if (!canGoOn(end) || !isTurboEditsV2Enabled(settings)) return end;
  const dryRun = async (fullResponse: string, attemptNumber: number) => {
    const errors = await inFolder((appPath) => dryRunSearchReplaceTags({ fullResponse, appPath }));
    const outcome = { success: errors.length === 0, issueCount: errors.length, errors };
    sendTelemetryEvent("search_replace:fix", { attemptNumber, ...outcome });
    return errors;
  };

  const conversation = [assistant(answer.text)];
  let issues = await dryRun(answer.text, 0);
  for (const [index, instruction] of searchReplaceInstructions.entries()) {
    if (issues.length === 0) break;
    const errors = issues.map(({ error }) => error).join(", ");
    logger.warn(`Detected search-replace issues (attempt #${index + 1}): ${errors}`);
    const details = issues
      .map(({ filePath, error }) => `File path: ${filePath}\nError: ${error}`)
      .join("\n\n");
    const message =
      "Could not apply Turbo Edits properly for some of the files; re-generating code...";
    answer.append(formatResponseTag("output", { type: "warning", message }, details));

    const issue = "There was an issue with the following `velkrin-studio-search-replace` tags.";
    conversation.push(user(`${issue} ${instruction}\n\n${details}`));
    const start = answer.text.length;
    end = await model.call(conversation);
    if (!canGoOn(end)) break;
    const repaired = answer.text.slice(start);
    conversation.push(assistant(stripThinkingAndProblemReports(repaired)));
    issues = await dryRun(repaired, index + 1);
  }
  return end;
};

/** Also follows a stream that broke: a continuation that succeeds has mended that failure. */
const continueUnclosedWrite: Repair = async ({ answer }, model, end) => {
  const instruction =
    "Your previous response did not finish completely. Continue exactly where you left off without any preamble.";
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    if (end.kind === "refused" || end.kind === "step-limit") break;
    if (!hasUnclosedWriteTag(answer.text)) break;
    logger.warn(
      `Received unclosed velkrin-studio-write tag, attempting to continue, attempt #${attempt}`,
    );
    const cutAt = answer.text.length;
    end = await model.call([assistant(answer.text), user(instruction)], {
      includeReasoning: false,
    });
    const text = withoutRestartedFile(answer.text, cutAt);
    if (text !== answer.text) answer.edit(() => text);
  }
  return end;
};

/** A model may begin the file again instead of continuing it; the file would then hold both tries. */
function withoutRestartedFile(text: string, cutAt: number): string {
  const start = text.lastIndexOf("<velkrin-studio-write ", cutAt - 1);
  const opener = /^[^>]*\bpath="[^"]*"/.exec(text.slice(start, cutAt))?.[0];
  const restart = opener ? text.indexOf(opener, cutAt) : -1;
  if (restart < 0 || text.slice(start, restart).includes("</velkrin-studio-write>")) return text;
  return text.slice(0, start) + text.slice(restart);
}

const continueTodos: Repair = async ({ answer, mode, toolReports }, model, end) => {
  const unfinished = () => toolReports.todos.filter(({ status }) => status !== "completed");
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const todos = unfinished();
    if (mode !== "local-agent" || !canGoOn(end) || todos.length === 0) break;
    logger.info(
      `Local agent stopped with ${todos.length} incomplete todo(s); continuing (attempt #${attempt})`,
    );
    const instruction = [
      "You stopped before completing all items on your task checklist. These are unfinished:",
      todos.map(({ status, id, content }) => `- [${status}] (${id}) ${content}`).join("\n"),
      'Continue executing the remaining tasks now. Mark each item as "completed" with `update_todos` as you finish it, then give your final summary.',
    ].join("\n\n");
    const conversation = [assistant(answer.text), user(instruction)];
    if (answer.text !== "") answer.append("\n\n");
    const start = answer.text.length;
    end = await model.call(conversation);
    const calledTools = answer.text.includes("<velkrin-studio-mcp-tool-call", start);
    if (toolReports.endedTurn || (unfinished().length >= todos.length && !calledTools)) break;
  }
  return end;
};

const user = (content: string): ModelMessage => ({ role: "user", content });
const assistant = (content: string): ModelMessage => ({ role: "assistant", content });
