import { and, asc, desc, eq, inArray, isNull, or, sql } from "drizzle-orm";
import { z } from "zod";
import type { AgentTaskSummary } from "#bridge/contracts/agent-task.ts";
import {
  agentArtifacts,
  agentEvents,
  type AgentTaskRow,
  agentTasks,
  db,
  messages,
} from "#host/core/database/index.ts";
import {
  readCallsOfSubAgent,
  type SubAgentCall,
  subAgentCallEvent,
} from "#host/chat/history/sub-agent-calls.ts";
import { maxKeptActions } from "./subtask.ts";

type NewTask = Omit<typeof agentTasks.$inferInsert, "dependencies" | "status">;

const orNull = <T>(schema: z.ZodType<T>) => schema.nullable().catch(null);
/** An artifact of any age may lack any field. */
const artifactSchema = z.object({
  model: orNull(z.string()),
  inputTokens: orNull(z.number()),
  outputTokens: orNull(z.number()),
  costUsd: orNull(z.number()),
  status: orNull(z.string()),
  notes: orNull(z.string()),
  cached: orNull(z.boolean()),
  actionsTaken: z.array(z.unknown()).catch([]),
});
const startSchema = z.object({ resumeFromTaskId: z.string().optional() });
const readArtifact = (result: unknown) =>
  artifactSchema.safeParse(result).data ?? artifactSchema.parse({});

export function recordTaskStart(task: NewTask, event: object): void {
  db.transaction((tx) => {
    tx.insert(agentTasks)
      .values({ ...task, dependencies: [], status: "running" })
      .run();
    tx.insert(agentEvents).values({ taskId: task.id, eventType: "started", payload: event }).run();
  });
}

export function recordTaskEnd(
  taskId: string,
  status: Extract<AgentTaskRow["status"], "completed" | "partial" | "blocked">,
  { artifact, event }: { artifact: object; event: object },
): void {
  const eventType = status === "blocked" ? "failed" : status;
  db.transaction((tx) => {
    tx.update(agentTasks)
      .set({ status, updatedAt: new Date() })
      .where(eq(agentTasks.id, taskId))
      .run();
    tx.insert(agentArtifacts).values({ taskId, result: artifact }).run();
    tx.insert(agentEvents).values({ taskId, eventType, payload: event }).run();
  });
}

/** Returns what notes the output of the call. */
export function recordCall(taskId: string, call: SubAgentCall): (outputPreview: string) => void {
  const { id } = db
    .insert(agentEvents)
    .values({ taskId, eventType: subAgentCallEvent, payload: call })
    .returning({ id: agentEvents.id })
    .get();
  return (outputPreview) => {
    const payload = { ...call, outputPreview };
    db.update(agentEvents).set({ payload }).where(eq(agentEvents.id, id)).run();
  };
}

/**
 * For the start of the host: a window would poll forever for a run that ended with the last one. The
 * older product also stored tasks that waited.
 */
export function failInterruptedTasks(): void {
  db.update(agentTasks)
    .set({ status: "failed", updatedAt: new Date() })
    .where(inArray(agentTasks.status, ["pending", "running"]))
    .run();
}

/** What must not be done again, with that of the tasks that it has resumed itself. */
export function readActionsOfTask(taskId: string): unknown[] {
  const start = db
    .select({ event: agentEvents.payload })
    .from(agentEvents)
    .where(and(eq(agentEvents.taskId, taskId), eq(agentEvents.eventType, "started")))
    .get();
  const { resumeFromTaskId } = startSchema.parse(start?.event ?? {});
  const newest = db
    .select()
    .from(agentArtifacts)
    .where(eq(agentArtifacts.taskId, taskId))
    .orderBy(desc(agentArtifacts.id))
    .get();
  const { actionsTaken } = readArtifact(newest?.result);
  const calls = readCallsOfSubAgent(taskId);
  return [
    ...(resumeFromTaskId ? readActionsOfTask(resumeFromTaskId) : []),
    // Those of a run that no calls were recorded of hold also what it has read.
    ...(calls.length > 0 ? calls : actionsTaken),
  ].slice(-maxKeptActions);
}

/** Newest first, without those of answers that were undone or removed. */
export function listTasksOfChat(chatId: number): AgentTaskSummary[] {
  const answers = db
    .select({ requestId: messages.requestId })
    .from(messages)
    .where(eq(messages.chatId, chatId));
  // Older tasks name no answer.
  const isInChat = or(isNull(agentTasks.requestId), inArray(agentTasks.requestId, answers));
  const tasks = db
    .select()
    .from(agentTasks)
    .where(and(eq(agentTasks.chatId, chatId), isInChat))
    .orderBy(desc(agentTasks.createdAt), desc(sql`rowid`))
    .all();
  const artifacts = db
    .select({ taskId: agentArtifacts.taskId, result: agentArtifacts.result })
    .from(agentArtifacts)
    .where(
      inArray(
        agentArtifacts.taskId,
        tasks.map(({ id }) => id),
      ),
    )
    .orderBy(asc(agentArtifacts.id))
    .all();
  const newestByTask = new Map(artifacts.map(({ taskId, result }) => [taskId, result]));
  return tasks.map(({ id, role, description, status, dependencies, createdAt, updatedAt }) => {
    const {
      status: resultStatus,
      actionsTaken: _,
      ...figures
    } = readArtifact(newestByTask.get(id));
    return {
      id,
      role,
      description,
      status,
      dependencies,
      ...figures,
      resultStatus,
      createdAt,
      updatedAt,
    };
  });
}
