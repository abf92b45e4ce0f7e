/*
 * Defines the tables for scheduled tasks, the planner board, worker squads and the local agent's
 * task graph, with their relations and row types. Many rows hang on the apps, chats and messages
 * of `apps.ts`, and the action on each foreign key decides whether a row goes with its parent or
 * stays with a null. The definitions create nothing by themselves: the tables come from the
 * migrations, and the schema test fails when the two differ, even in the order of columns. The
 * relations at the end serve Drizzle's queries and add no constraint.
 */
import { relations } from "drizzle-orm";
import { index, integer, real, sqliteTable, text, uniqueIndex } from "drizzle-orm/sqlite-core";
import type { ResolvedModelSelection } from "#bridge/shared/settings-record.ts";
import { apps, chats, messages } from "./apps.ts";
import { createdAt, flag, rowId, time, updatedAt } from "./columns.ts";

/**
 * A list is kept as JSON text: `["a","b"]` is one string to SQLite, so a search for an item needs
 * its JSON functions. `Item` is a promise to the compiler, and nothing checks it when a row is
 * read. Without `notNull` the column may also be null, which is not the same as an empty list.
 * Being a function, it gives every table a column builder of its own.
 */
const list = <Item>(name: string) => text(name, { mode: "json" }).$type<Item[]>();
/**
 * Nullable, so a reader must allow for a row without a selection. The fixed column name permits
 * one such column in a table.
 */
const model = () => text("model_selection", { mode: "json" }).$type<ResolvedModelSelection>();
/** The app it works for; the row outlives the app. */
const project = () => integer("project_id").references(() => apps.id, { onDelete: "set null" });

/** A scheduled task of the agent, or a coworker bot. */
export const tasks = sqliteTable("tasks", {
  id: rowId(),
  title: text("title").notNull(),
  prompt: text("prompt").notNull(),
  /** Without it the task runs on demand only. */
  scheduleMinutes: integer("schedule_minutes"),
  enabled: flag("enabled").notNull().default(true),
  projectId: project(),
  mcpServerIds: list<number>("mcp_server_ids"),
  lastRunAt: time("last_run_at"),
  /** A trigger clears it when the chat goes. */
  lastChatId: integer("last_chat_id"),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
  modelSelection: model(),
  botType: text("bot_type", {
    enum: ["sentinel", "scout", "steward", "operator", "custom", "dot", "muse", "custodian"],
  })
    .notNull()
    .default("custom"),
  role: text("role", {
    enum: ["executor", "tester", "explorer", "debugger", "reviewer", "architect"],
  })
    .notNull()
    .default("executor"),
  lastStatus: text("last_status", {
    enum: ["idle", "running", "completed", "failed", "needs_approval"],
  })
    .notNull()
    .default("idle"),
  lastResultSummary: text("last_result_summary"),
  missionSlug: text("mission_slug"),
  missionMilestoneId: text("mission_milestone_id"),
  botName: text("bot_name"),
  /** The hosts on which the user lets its runs write and press what the model likes; only one after "send:" or "press:". */
  allowedSites: list<string>("allowed_sites"),
});

/** The chats in which a task has run, the newest with the highest id. */
export const taskChats = sqliteTable("task_chats", {
  chatId: integer("chat_id")
    .primaryKey()
    .references(() => chats.id, { onDelete: "cascade" }),
  taskId: integer("task_id")
    .notNull()
    .references(() => tasks.id, { onDelete: "cascade" }),
});

/** A card of the planner board. */
export const plannerTasks = sqliteTable(
  "planner_tasks",
  {
    id: rowId(),
    appId: integer("app_id").references(() => apps.id, { onDelete: "set null" }),
    title: text("title").notNull(),
    description: text("description").notNull().default(""),
    status: text("status", { enum: ["backlog", "todo", "in_progress", "done"] })
      .notNull()
      .default("todo"),
    priority: text("priority", { enum: ["low", "medium", "high"] })
      .notNull()
      .default("medium"),
    dueAt: time("due_at"),
    /** Order within its column of the board. */
    position: integer("position").notNull().default(0),
    createdAt: createdAt(),
    updatedAt: updatedAt(),
    botName: text("bot_name"),
    missionSlug: text("mission_slug"),
    missionMilestoneId: text("mission_milestone_id"),
  },
  (table) => [
    index("planner_tasks_app_status_position_idx").on(table.appId, table.status, table.position),
    index("planner_tasks_due_at_idx").on(table.dueAt),
  ],
);

/** A persona of a worker squad. */
export const workerPersonas = sqliteTable("worker_personas", {
  id: rowId(),
  name: text("name").notNull(),
  avatar: text("avatar").notNull().default("🤖"),
  role: text("role").notNull(),
  description: text("description").notNull().default(""),
  modelSelection: model(),
  temperature: real("temperature").notNull().default(0.3),
  systemPrompt: text("system_prompt").notNull(),
  capabilities: list<string>("capabilities").notNull().default([]),
  createdAt: createdAt(),
  updatedAt: updatedAt(),
});

/** One run of a squad towards a goal. */
export const workerRuns = sqliteTable("worker_runs", {
  id: rowId(),
  projectId: project(),
  goal: text("goal").notNull(),
  status: text("status", { enum: ["running", "completed", "failed", "cancelled"] })
    .notNull()
    .default("running"),
  chatId: integer("chat_id").references(() => chats.id, { onDelete: "set null" }),
  currentStepIndex: integer("current_step_index").notNull().default(0),
  totalSteps: integer("total_steps").notNull(),
  cancelRequested: flag("cancel_requested").notNull().default(false),
  report: text("report"),
  errorMessage: text("error_message"),
  createdAt: createdAt(),
  completedAt: time("completed_at"),
  mode: text("mode", { enum: ["propose", "execute"] })
    .notNull()
    .default("execute"),
});

/**
 * One step of a run, which goes when its run is deleted. The persona and the message are only
 * referred to: when a chat is deleted its messages go too, and the step stays with `messageId`
 * null. `stepIndex` gives the place in the run; no index makes it unique, so the code that inserts
 * the steps has to number them.
 */
export const workerRunSteps = sqliteTable("worker_run_steps", {
  id: rowId(),
  runId: integer("run_id")
    .notNull()
    .references(() => workerRuns.id, { onDelete: "cascade" }),
  stepIndex: integer("step_index").notNull(),
  personaId: integer("persona_id").references(() => workerPersonas.id, { onDelete: "set null" }),
  /** Name and role are copies: the step outlives its persona. */
  personaName: text("persona_name").notNull(),
  personaRole: text("persona_role").notNull(),
  instructions: text("instructions").notNull(),
  status: text("status", { enum: ["pending", "running", "completed", "failed"] })
    .notNull()
    .default("pending"),
  messageId: integer("message_id").references(() => messages.id, { onDelete: "set null" }),
  summary: text("summary"),
  startedAt: time("started_at"),
  completedAt: time("completed_at"),
});

/**
 * The name is a parameter because a proposal refers to two runs. Unlike a step, a proposal
 * outlives its runs, and when one run fills both columns, its deletion clears both. Null in
 * `executionRunId` therefore does not prove that nothing was carried out: the run may have been
 * deleted since.
 */
const runId = (name: string) =>
  integer(name).references(() => workerRuns.id, { onDelete: "set null" });

/** What a squad proposes, until the user decides. */
export const workerProposals = sqliteTable(
  "worker_proposals",
  {
    id: rowId(),
    projectId: integer("project_id").references(() => apps.id, { onDelete: "cascade" }),
    /** The run that proposed it. */
    runId: runId("run_id"),
    summary: text("summary").notNull(),
    rationale: text("rationale"),
    scopeFiles: list<string>("scope_files").notNull().default([]),
    personas: list<string>("personas").notNull().default([]),
    estimatedToolCalls: integer("estimated_tool_calls"),
    status: text("status", { enum: ["pending", "approved", "rejected"] })
      .notNull()
      .default("pending"),
    feedback: text("feedback"),
    guardrailFlags: list<string>("guardrail_flags").notNull().default([]),
    consensusDiff: text("consensus_diff"),
    createdAt: createdAt(),
    resolvedAt: time("resolved_at"),
    type: text("type", {
      enum: ["design", "research", "social", "dev", "content", "admin", "other"],
    })
      .notNull()
      .default("dev"),
    target: text("target"),
    tool: text("tool"),
    /** The run that carried it out. */
    executionRunId: runId("execution_run_id"),
    executionOutcome: text("execution_outcome", { mode: "json" }).$type<Record<string, unknown>>(),
    name: text("name"),
    steps: list<string>("steps").notNull().default([]),
  },
  (table) => [index("worker_proposals_project_status_idx").on(table.projectId, table.status)],
);

/** How often the squads plan for a project. */
export const workerPlanning = sqliteTable(
  "worker_planning",
  {
    id: rowId(),
    projectId: integer("project_id")
      .notNull()
      .references(() => apps.id, { onDelete: "cascade" }),
    enabled: flag("enabled").notNull().default(false),
    cadence: text("cadence", { enum: ["daily", "weekly"] })
      .notNull()
      .default("weekly"),
    lastPlannedAt: time("last_planned_at"),
    createdAt: createdAt(),
    updatedAt: updatedAt(),
  },
  (table) => [uniqueIndex("worker_planning_project_idx").on(table.projectId)],
);

/** One node of the local agent's task graph. */
export const agentTasks = sqliteTable(
  "agent_tasks",
  {
    id: text("id").primaryKey(),
    parentTaskId: text("parent_task_id"),
    chatId: integer("chat_id").references(() => chats.id, { onDelete: "set null" }),
    description: text("description").notNull(),
    role: text("role", {
      enum: ["explorer", "executor", "tester", "debugger", "reviewer", "architect", "verifier"],
    }).notNull(),
    dependencies: list<string>("dependencies").notNull(),
    allowedFiles: list<string>("allowed_files"),
    allowedSymbols: list<string>("allowed_symbols"),
    contextBudget: integer("context_budget").notNull(),
    outputBudget: integer("output_budget").notNull(),
    executionBudget: integer("execution_budget").notNull(),
    status: text("status", {
      enum: ["pending", "running", "completed", "failed", "partial", "blocked"],
    })
      .notNull()
      .default("pending"),
    createdAt: createdAt(),
    updatedAt: updatedAt(),
    /** Of the answer that has started it. */
    requestId: text("request_id"),
  },
  (table) => [index("agent_tasks_request_id_idx").on(table.requestId)],
);

/**
 * What a task of the graph has produced, as JSON of any shape: `unknown` makes a reader check it
 * before use. It is deleted with its task. No index makes `taskId` unique, so a task may have
 * several.
 */
export const agentArtifacts = sqliteTable("agent_artifacts", {
  id: rowId(),
  taskId: text("task_id")
    .notNull()
    .references(() => agentTasks.id, { onDelete: "cascade" }),
  result: text("result", { mode: "json" }).$type<unknown>().notNull(),
  createdAt: createdAt(),
});

/**
 * A log that outlives what it tells of: when a task is deleted its events stay with `taskId` null,
 * and the payload has to name the task if that is still to be known. The index serves the search
 * by task, and also the deletion of a task, for which SQLite would otherwise read the whole table.
 */
export const agentEvents = sqliteTable(
  "agent_events",
  {
    id: rowId(),
    taskId: text("task_id").references(() => agentTasks.id, { onDelete: "set null" }),
    eventType: text("event_type").notNull(),
    payload: text("payload", { mode: "json" }).$type<unknown>(),
    createdAt: createdAt(),
  },
  (table) => [index("agent_events_task_id_idx").on(table.taskId)],
);

/**
 * Several rows may name one resource, as agents that read it together need, so the index is not
 * unique. Whether a new lock goes with those present is for the inserting code to decide.
 * `agentId` is plain text without a foreign key: no deletion elsewhere removes a lock.
 */
export const agentLocks = sqliteTable(
  "agent_locks",
  {
    id: rowId(),
    resource: text("resource").notNull(),
    agentId: text("agent_id").notNull(),
    lockType: text("lock_type", { enum: ["read", "write"] }).notNull(),
    createdAt: createdAt(),
  },
  (table) => [index("agent_locks_resource_idx").on(table.resource)],
);

/**
 * Deleted with its task, unlike an event. A message may also have no task, and then no deletion of
 * a task touches it. Sender and receiver are plain text that may be null.
 */
export const agentMessages = sqliteTable("agent_messages", {
  id: rowId(),
  taskId: text("task_id").references(() => agentTasks.id, { onDelete: "cascade" }),
  fromAgentId: text("from_agent_id"),
  toAgentId: text("to_agent_id"),
  content: text("content").notNull(),
  createdAt: createdAt(),
});

/**
 * `lastChatId` has no foreign key, yet can be joined: a relation only names the columns to
 * compare. Both results are null where the id is null. `appsRelations` has no counterpart, so a
 * query can go from a task to its app but not back.
 */
export const tasksRelations = relations(tasks, ({ one }) => ({
  project: one(apps, { fields: [tasks.projectId], references: [apps.id] }),
  lastChat: one(chats, { fields: [tasks.lastChatId], references: [chats.id] }),
}));

export const plannerTasksRelations = relations(plannerTasks, ({ one }) => ({
  app: one(apps, { fields: [plannerTasks.appId], references: [apps.id] }),
}));

/**
 * `steps` names no columns; Drizzle finds them through `run` in the relations of the steps, so the
 * two must stay together. The steps come in no certain order unless the query sorts them by
 * `stepIndex`. A relation to the proposals would need a `relationName`, since two of their columns
 * lead here.
 */
export const workerRunsRelations = relations(workerRuns, ({ many, one }) => ({
  project: one(apps, { fields: [workerRuns.projectId], references: [apps.id] }),
  chat: one(chats, { fields: [workerRuns.chatId], references: [chats.id] }),
  steps: many(workerRunSteps),
}));

/**
 * `persona` is null once the persona is deleted; the copied name and role in the step still serve
 * then.
 */
export const workerRunStepsRelations = relations(workerRunSteps, ({ one }) => ({
  run: one(workerRuns, { fields: [workerRunSteps.runId], references: [workerRuns.id] }),
  persona: one(workerPersonas, {
    fields: [workerRunSteps.personaId],
    references: [workerPersonas.id],
  }),
  message: one(messages, { fields: [workerRunSteps.messageId], references: [messages.id] }),
}));

/**
 * The row types describe what a SELECT returns: a column without `notNull` includes null, and one
 * with a default is always there. They do not fit an insert, where such columns may be left out.
 */
export type TaskRow = typeof tasks.$inferSelect;
export type PlannerTaskRow = typeof plannerTasks.$inferSelect;
export type WorkerPersonaRow = typeof workerPersonas.$inferSelect;
/**
 * `status` and `mode` are unions for the compiler only; the column itself is plain text and takes
 * any string that raw SQL writes.
 */
export type WorkerRunRow = typeof workerRuns.$inferSelect;
export type WorkerRunStepRow = typeof workerRunSteps.$inferSelect;
export type WorkerProposalRow = typeof workerProposals.$inferSelect;
export type WorkerPlanningRow = typeof workerPlanning.$inferSelect;
/**
 * `dependencies` is always a list here, while `allowedFiles` and `allowedSymbols` may be null. The
 * id is a string, not a number as in the other tables.
 */
export type AgentTaskRow = typeof agentTasks.$inferSelect;
export type AgentArtifactRow = typeof agentArtifacts.$inferSelect;
export type AgentEventRow = typeof agentEvents.$inferSelect;
export type AgentLockRow = typeof agentLocks.$inferSelect;
export type AgentMessageRow = typeof agentMessages.$inferSelect;
