/*
 * Runs dependent subtasks through a given spawner and folds their envelopes into one JSON result.
 * The loop in runTaskGraph starts what is ready, then waits for a run to end; an outcome stored by
 * id makes dependents ready and supplies the text that toRequest puts in their context. Failures
 * and skips are written as envelopes too, so that readEnvelope handles them like a real answer.
 * Once nothing is ready and nothing runs, summarize reads the stored outcomes.
 */
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { nothingDone } from "#host/chat/stream/failed-changes.ts";
import { roundUsd } from "./model-prices.ts";
import type { SubAgentRequest } from "./request.ts";
import { joinTexts } from "./subtask.ts";

export interface TaskGraphSubtask {
  /**
   * Must be unique within the graph: outcomes are kept by id, so a second subtask with the same id
   * never starts and the result is partial.
   */
  id?: string;
  goal?: string;
  /** Stands in for a missing goal. */
  description?: string;
  role?: string;
  depends_on?: string[];
  allowed_files?: string[];
  tool_allowlist?: string[];
  max_steps?: number;
  context?: string;
}

export interface TaskGraph {
  subtasks?: TaskGraphSubtask[];
}

const figure = z.number().catch(0);
const text = z.string().optional().catch(undefined);
/**
 * Each field falls back on its own, so a wrong one does not cost the others: inputTokens given as
 * "10" counts as 0 while the status stays.
 */
const envelopeSchema = z.object({
  taskId: text,
  status: z.enum(["complete", "partial", "blocked"]).catch("complete"),
  outputs: z.object({ result: text, error: text }).catch({}),
  notes: z.string().catch(""),
  actionsTaken: z.array(z.unknown()).catch([]),
  inputTokens: figure,
  outputTokens: figure,
  costUsd: figure,
});

type Outcome = ReturnType<typeof readEnvelope>;

/**
 * Runs each subtask as soon as its dependencies have results, and skips those behind a blocked one.
 * Subtasks in a cycle, or with an unknown dependency, never start and make the result partial.
 */
export async function runTaskGraph(
  { subtasks = [] }: TaskGraph,
  spawnSubAgent: (request: SubAgentRequest) => Promise<string>,
): Promise<string> {
  const outcomes = new Map<string, Outcome>();
  const running = new Map<string, Promise<void>>();
  // Without an id nothing can depend on a subtask, but it is still meant to run.
  const named = subtasks.map((subtask, index) => ({ id: `subtask-${index + 1}`, ...subtask }));
  type Subtask = (typeof named)[number];

  const isReady = ({ id, depends_on = [] }: Subtask) =>
    !outcomes.has(id) && !running.has(id) && depends_on.every((other) => outcomes.has(other));

  function start(subtask: Subtask): void {
    const { id, depends_on = [] } = subtask;
    // Only a blocked dependency stops a subtask; the output of a partial one is passed on.
    const blocker = depends_on.find((other) => outcomes.get(other)?.status === "blocked");
    if (blocker !== undefined) {
      outcomes.set(id, readEnvelope(skipEnvelope(id, blocker)));
      return;
    }
    const run = spawnSubAgent(toRequest(subtask, outcomes))
      .catch((error: unknown) =>
        JSON.stringify({ status: "blocked", outputs: { error: String(error) } }),
      )
      .then((envelope) => {
        // This happens before the promise that the loop races on resolves, so the loop finds the
        // new outcome when it looks again.
        outcomes.set(id, readEnvelope(envelope));
        running.delete(id);
      });
    running.set(id, run);
  }

  for (;;) {
    // Starting puts a subtask in running or outcomes before the next pass, so it is not picked
    // twice, and all ready ones start before the loop waits.
    const ready = named.find(isReady);
    if (ready) start(ready);
    else if (running.size > 0) await Promise.race(running.values());
    else return summarize(outcomes, subtasks.length);
  }
}

function toRequest(subtask: TaskGraphSubtask, outcomes: Map<string, Outcome>): SubAgentRequest {
  const { context = "", depends_on = [] } = subtask;
  const inputs = depends_on.map((id) => `[${id}]: ${outcomes.get(id)?.output}`).join("\n\n");
  return {
    role: subtask.role,
    description: subtask.goal ?? subtask.description ?? "",
    context: inputs ? `${context}\n\nPrevious outputs:\n${inputs}` : context,
    allowedFiles: subtask.allowed_files,
    toolAllowlist: subtask.tool_allowlist,
    maxSteps: subtask.max_steps,
  };
}

function skipEnvelope(id: string, blocker: string): string {
  return JSON.stringify({
    status: "blocked",
    outputs: { error: `Skipped "${id}" because upstream dependency "${blocker}" was blocked.` },
    notes: `Blocked by upstream dependency "${blocker}".`,
  });
}

function readEnvelope(envelope: string) {
  // JSON that is not an object gets the defaults, so it counts as complete and the raw envelope
  // becomes its output.
  const { outputs, notes, actionsTaken, ...fields } =
    envelopeSchema.safeParse(parseJson(envelope)).data ?? envelopeSchema.parse({});
  const done = actionsTaken.length > 0 ? `\nAlready done: ${JSON.stringify(actionsTaken)}` : "";
  const error = outputs.error === undefined ? undefined : `ERROR: ${outputs.error}${done}`;
  const { result } = outputs;
  // The notes say what was not done, which a result may hide.
  const report = result && fields.status !== "complete" ? joinTexts([result, notes]) : result;
  return { ...fields, notes, output: report ?? error ?? envelope };
}

function summarize(outcomes: Map<string, Outcome>, subtaskCount: number): string {
  const all = [...outcomes.values()];
  const byId = (field: "output" | "status") =>
    Object.fromEntries(Array.from(outcomes, ([id, outcome]) => [id, outcome[field]]));
  // The flat call removes one level of nesting, which leaves pairs of id and task id. Skipped
  // subtasks have no task id and drop out.
  const unfinished = Array.from(outcomes, ([id, { status, taskId }]) =>
    taskId && status !== "complete" ? [[id, taskId]] : [],
  ).flat();
  const sum = (field: "inputTokens" | "outputTokens" | "costUsd") =>
    all.reduce((total, outcome) => total + outcome[field], 0);
  // Counted against the listed subtasks, not the outcomes, so that one that never started also
  // makes the result partial.
  const isComplete = all.filter(({ status }) => status === "complete").length === subtaskCount;
  // Keeps only what follows the marker in each note, to be joined behind a single marker below.
  const undone = all.flatMap(({ notes }) => notes.split(`${nothingDone} `).slice(1));
  const state = isComplete
    ? "DAG execution completed."
    : "DAG execution finished with partial or blocked subtasks.";
  return JSON.stringify({
    status: isComplete ? "complete" : "partial",
    outputs: byId("output"),
    statuses: byId("status"),
    // By which another sub-agent goes on with them.
    ...(unfinished.length > 0 && { taskIds: Object.fromEntries(unfinished) }),
    inputTokens: sum("inputTokens"),
    outputTokens: sum("outputTokens"),
    costUsd: roundUsd(sum("costUsd")),
    notes: undone.length > 0 ? `${nothingDone} ${undone.join("; ")}` : state,
  });
}
