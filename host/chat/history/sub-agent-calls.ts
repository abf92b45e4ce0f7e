import { and, asc, eq, gt, inArray, max } from "drizzle-orm";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import {
  agentEvents,
  agentTasks,
  db,
  type MessageRow,
  messages,
  undoneTurns,
} from "#host/core/database/index.ts";
import { cutOutcome } from "./answer-tags.ts";

/** A call that changes something. One without an output has not ended. */
export interface SubAgentCall {
  tool: string;
  input: unknown;
  outputPreview?: string;
  /** What a plugin has done elsewhere, no undo takes back. */
  ofPlugin?: true;
}

export const subAgentCallEvent = "call";
const maxToldCalls = 10;

/** Also those of a run that a stop, a failing model or a kill has ended. */
export const readCallsOfSubAgent = (taskId: string): SubAgentCall[] =>
  db
    .select({ payload: agentEvents.payload })
    .from(agentEvents)
    .where(and(eq(agentEvents.taskId, taskId), eq(agentEvents.eventType, subAgentCallEvent)))
    .orderBy(asc(agentEvents.id))
    .all()
    .map(({ payload }) => payload as SubAgentCall);

/** What the sub-agents of an answer have done whose reports it lacks. */
export function describeUnreportedCalls({
  requestId,
  content,
}: Pick<MessageRow, "requestId" | "content">): string[] {
  if (!requestId) return [];
  return db
    .select({ id: agentTasks.id })
    .from(agentTasks)
    .where(eq(agentTasks.requestId, requestId))
    .all()
    .filter(({ id }) => !content.includes(id))
    .flatMap(({ id }) => {
      const calls = readCallsOfSubAgent(id).slice(-maxToldCalls);
      return calls.length > 0 ? `Already done by its sub-agent ${id}: ${describeCalls(calls)}` : [];
    });
}

/** What plugins have done for the answers that the next prompt replaces, as after an undo. */
export function describeLastingCalls(chatId: number, isRedo: boolean): string {
  const isOfChat = eq(messages.chatId, chatId);
  const newest =
    db
      .select({ id: max(messages.id) })
      .from(messages)
      .where(isOfChat)
      .get()?.id ?? 0;
  const undone = db
    .select({ turn: undoneTurns.messages })
    .from(undoneTurns)
    .where(and(eq(undoneTurns.chatId, chatId), gt(undoneTurns.firstMessageId, newest)))
    .all()
    .flatMap(({ turn }) => turn);
  const replaced = isRedo ? db.select().from(messages).where(eq(messages.id, newest)).all() : [];
  const answers = [...undone, ...replaced].flatMap(({ requestId }) => requestId ?? []);
  const calls = db
    .select({ id: agentTasks.id })
    .from(agentTasks)
    .where(inArray(agentTasks.requestId, answers))
    .all()
    .flatMap(({ id }) => readCallsOfSubAgent(id))
    .filter(({ ofPlugin }) => ofPlugin);
  return calls.length > 0
    ? `The user has taken back your last answer. No undo reaches what plugins had already done for it: ${describeCalls(calls.slice(-maxToldCalls))}`
    : "";
}

function describeCalls(calls: SubAgentCall[]): string {
  const lines = calls.map(({ tool, input, outputPreview = "cut off, perhaps halfway" }) =>
    cutOutcome(`${tool} ${JSON.stringify(input)}: ${outputPreview}`),
  );
  return markOutsideText(lines.join("\n"), "calls of a sub-agent");
}
