/*
 * Runs the model's part of a turn and reduces its outcome to an error, a warning or a pause of the
 * queue. One writer and one set of calls serve the first call and the repairs after it, so
 * everything lands in the same answer. Each repair receives the end that the step before it left
 * and returns the one that counts from then on.
 */
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { ShownTexts } from "../known-files/replaced-texts.ts";
import { isBuildingMode } from "../records/chat-mode.ts";
import type { ChatServices } from "../records/services.ts";
import { assembleContext } from "./context.ts";
import { type CallEnd, ModelCalls } from "./model-calls.ts";
import { repairs } from "./repairs.ts";
import { ResponseWriter } from "./response-writer.ts";
import { isSecurityReviewPrompt, onlyReads } from "./system-prompt.ts";
import type { TurnResult } from "./turn-events.ts";
import type { Turn } from "./turn.ts";

/** What the model's part of a turn adds to its result. */
export type AnswerEnd = Pick<TurnResult, "error" | "warningMessages" | "pausePromptQueue">;

/** Streams the model's answer, and asks again where it does not apply or stops too early. */
export async function streamModelAnswer(services: ChatServices, turn: Turn): Promise<AnswerEnd> {
  const { answer } = turn;
  const readOnlyMode = isBuildingMode(turn.mode) ? undefined : "this mode";
  // A request that only reads takes precedence over the mode, so the wording names the request
  // when both apply.
  const readOnly = onlyReads(turn) ? "this request" : readOnlyMode;
  const writer = new ResponseWriter(answer, {
    readOnly,
    isReview: isSecurityReviewPrompt(turn.request.prompt),
  });
  const { markup } = writer;
  const context = await assembleContext(services, turn, writer);
  const model = new ModelCalls(turn, context, writer);
  const shown = new ShownTexts(context);
  let end: CallEnd;
  try {
    end = await model.call();
    for (const repair of repairs)
      if (!turn.toolReports.endedTurn) end = await repair({ turn, model, markup, shown }, end);
  } finally {
    // What a stop has left can be approved as well.
    await turn.inFolder((folder) =>
      shown.noteReplaced({ id: turn.assistantMessageId, text: answer.text }, folder),
    );
  }

  // Errors are looked at first: a failed answer that is also cut inside a file reports only the
  // error.
  if ("error" in end) return { error: end.error };
  if (end.kind === "step-limit") {
    answer.append(`\n${formatResponseTag("step-limit", { steps: end.steps, limit: end.steps })}`);
    return { pausePromptQueue: true };
  }
  return markup.isCut
    ? { warningMessages: ["The answer ended in the middle of a file, which was not written."] }
    : {};
}
