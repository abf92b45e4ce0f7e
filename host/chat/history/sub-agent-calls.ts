import { asc, and, eq } from "drizzle-orm";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { agentEvents, agentTasks, db, type MessageRow } from "#host/core/database/index.ts";
import { cutOutcome } from "./answer-tags.ts";

/** A call that changes something. One without an output has not ended. */
export interface SubAgentCall {
  tool: string;
  input: unknown;
  outputPreview?: string;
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

function describeCalls(calls: SubAgentCall[]): string {
  const lines = calls.map(({ tool, input, outputPreview = "cut off, perhaps halfway" }) =>
    cutOutcome(`${tool} ${JSON.stringify(input)}: ${outputPreview}`),
  );
  return markOutsideText(lines.join("\n"), "calls of a sub-agent");
}
