/*
 * Lets the chat model set up tasks that run the agent on a prompt, list and start them, and read
 * what came out. Scheduled tasks and coworker bots are rows of the same kind; the bot tool also
 * passes a type, a role and a choice of project. Both ways of creating one go through the same
 * gate, which refuses some requests, asks the user and only then begins, and both record the new
 * row for the answer's undo. The status shown depends on whether a run is at work, and on the
 * stored one only otherwise.
 */
import { z } from "zod";
import { botRoleSchema, botTypeSchema } from "#bridge/contracts/task.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { formatLocalTime } from "#bridge/shared/local-time.ts";
import { mayReadWordsTo } from "#bridge/shared/models/providers.ts";
import { stripModelMarkup } from "#bridge/shared/response-tags/strip-markup.ts";
import { listEnabledMcpServers } from "#host/agent/mcp-servers.ts";
import { defineTool, type ToolCall, ToolFailure } from "#host/agent/tool-set/tool.ts";
import { findComposedAddress } from "#host/agent/tools/composed-texts.ts";
import { projectOfWork } from "#host/apps/default-chat-project.ts";
import { findLastAnswer } from "#host/chat/records/last-answer.ts";
import { loadChat } from "#host/chat/records/load-chat.ts";
import type { TaskRow } from "#host/core/database/index.ts";
import {
  createTask,
  findTask,
  listNewestTasks,
  loadTask,
  type NewTask,
  withSoundSchedule,
} from "../tasks/records.ts";
import { isAtWork, openRuns, runTaskNow } from "../tasks/run-task.ts";
import { noteChange } from "../turn-changes.ts";

const maxListedBots = 100;

/**
 * A type of the contract that is missing here is treated by the create tool like an unknown word.
 */
const offeredBotTypes = botTypeSchema.extract([
  "sentinel",
  "scout",
  "steward",
  "operator",
  "custom",
]);
const optionalText = (description: string) => z.string().describe(description).optional();

const createScheduledTaskTool = defineTool({
  name: "create_scheduled_task",
  effect: "acts",
  mayAsk: true,
  beginsItself: true,
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary: "Create a recurring scheduled task that runs the agent on a prompt.",
  description:
    "Create a task that runs the agent with a prompt again and again: now, and then every scheduleMinutes (60 = hourly, 1440 = daily, 10080 = weekly). Without scheduleMinutes it runs only when the user starts it.",
  input: z.object({
    title: z.string().min(1).describe("A short, descriptive task title."),
    prompt: z.string().min(1),
    scheduleMinutes: z.number().optional(),
  }),
  failure: () => "Error creating task",
  async run(input, call) {
    // Has to come before the row is written: whatever throws in here leaves no task behind.
    await askForTask(input, call);
    // The project comes from the chat in which the task is made, so the model has no say in it. A
    // bot, by contrast, may belong to no project.
    const task = createTask({ ...input, projectId: projectOfWork(call.appId) }, call.chatId);
    // With null as the former state, an undo removes the task, unless more than its bookkeeping
    // has changed since.
    noteChange(call, "task", null, task);
    // Read from the created row, so the reply states the schedule that was stored even if it
    // differs from the one asked for.
    const { id, title, scheduleMinutes } = task;
    return `Created task #${id} "${title}". ${describeSchedule(scheduleMinutes)}${noPluginsYet()}`;
  },
});

const listCoworkerBotsTool = defineTool({
  name: "list_coworker_bots",
  effect: "reads",
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary:
    "List all autonomous coworker bots, their archetypes (Sentinel/Scout/Steward/Operator), schedule, project scope, and status.",
  description:
    "List deployed autonomous coworker bots, their archetypes (Sentinel/Scout/Steward/Operator), schedule, assigned project/scope, and latest run status.",
  input: z.object({
    scope: optionalText(
      "Filter by scope: 'current_project', 'default_workspace', or 'all' (default: all).",
    ),
  }),
  failure: () => "Error listing coworker bots",
  run({ scope }, { appId }) {
    // Only two words narrow the list. "all", an omitted scope and a misspelt one let every row
    // through. A null project stands for the default workspace.
    const isInScope = ({ projectId }: TaskRow) => {
      if (scope === "current_project") return projectId === projectOfWork(appId);
      return scope !== "default_workspace" || projectId === null;
    };
    // The limit applies before the scope: if 5 of the newest 100 tasks belong to the project,
    // those 5 are listed, and older ones do not appear.
    const lines = listNewestTasks(maxListedBots).filter(isInScope).map(describeBot);
    // Joining no lines gives an empty string, which the fallback replaces.
    return lines.join("\n") || "No coworker bots found for this scope.";
  },
});

const createCoworkerBotTool = defineTool({
  name: "create_coworker_bot",
  effect: "acts",
  mayAsk: true,
  beginsItself: true,
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary:
    "Deploy an autonomous coworker bot (Sentinel=QA/tests, Scout=web/docs research, Steward=code health/linting, Operator=daily workflows) assigned to a specific project or the default workspace.",
  description:
    "Deploy an autonomous coworker bot with an archetype (Sentinel=QA/testing guardian, Scout=web & API documentation intelligence, Steward=code health & refactoring, Operator=daily workflows, Custom=custom mission). Can be assigned to the current project (isolated work) or the default workspace.",
  input: z.object({
    title: z.string().min(1).describe("Descriptive name for the coworker bot."),
    prompt: z.string().min(1).describe("Autonomous instructions and mission prompt for the bot."),
    bot_type: optionalText("sentinel | scout | steward | operator | custom (default: custom)"),
    role: optionalText(
      "Role: tester | explorer | executor | debugger | reviewer | architect (default: executor)",
    ),
    schedule_minutes: z
      .number()
      .describe(
        "Schedule interval in minutes (60=hourly, 1440=daily, null/undefined=manual on-demand)",
      )
      .optional(),
    isolate_to_current_project: z
      .boolean()
      .describe(
        "True to isolate this bot to the current project codebase, false/omitted to assign to default general workspace.",
      )
      .optional(),
  }),
  failure: () => "Error creating coworker bot",
  async run(input, call) {
    const { title, prompt, schedule_minutes: scheduleMinutes } = input;
    // The user is asked with the same title, prompt and interval that go into the row below. Keep
    // the two in step when adding a field that he should judge.
    await askForTask({ title, prompt, scheduleMinutes }, call);
    // `safeParse` yields undefined for an omitted or unknown type or role, so a misspelt one does
    // not fail the call; `createTask` then simply gets none. Without an explicit true for
    // isolation, the bot goes to the default workspace.
    const bot = createTask(
      {
        title,
        prompt,
        botType: offeredBotTypes.safeParse(input.bot_type).data,
        role: botRoleSchema.safeParse(input.role).data,
        scheduleMinutes,
        projectId: input.isolate_to_current_project ? projectOfWork(call.appId) : null,
      },
      call.chatId,
    );
    noteChange(call, "task", null, bot);
    // Type and role are taken from the stored row, because the input may have lacked them or named
    // unknown ones.
    const { id, botType, role, projectId } = bot;
    const target = projectId === null ? "default general workspace" : `project #${projectId}`;
    return `Successfully deployed coworker bot #${id} "${title}" [${botType}, role=${role}] assigned to ${target}. ${describeSchedule(bot.scheduleMinutes)}${noPluginsYet()}`;
  },
});

const runCoworkerBotTool = defineTool({
  name: "run_coworker_bot",
  effect: "acts",
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary: "Immediately trigger an autonomous mission run for a coworker bot.",
  description: "Immediately trigger an autonomous mission run for a coworker bot by its id.",
  input: z.object({ bot_id: z.number().describe("The numeric id of the coworker bot to run.") }),
  // Each run does all of it once more, such as to write to customers on a site that the task may use.
  asksFirst(input) {
    // The call brings only an id, so title and prompt are loaded from the stored task. The user
    // thus decides on what will really run, not on the model's account of it.
    const { title, prompt } = loadTask(input.bot_id);
    const description = "Start a task that the model carries out by itself.";
    return { description, shown: { task: title, prompt }, input };
  },
  failure: () => "Error running coworker bot",
  async run({ bot_id }) {
    // Only the chat's id is used here. The result is left to the report tool, which reads it from
    // the bot's last chat.
    const { chatId } = await runTaskNow(bot_id);
    return `Coworker bot #${bot_id} mission triggered successfully! It runs in chat #${chatId}; get_coworker_report has its result later.`;
  },
});

const getCoworkerReportTool = defineTool({
  name: "get_coworker_report",
  effect: "reads",
  offeredTo: ["main"],
  isUsable: ({ usesPlanner }) => usesPlanner,
  summary: "Retrieve the execution report, findings, and logs from a coworker bot's latest run.",
  description: "Get the latest execution report, status, and findings from a coworker bot.",
  input: z.object({ bot_id: z.number().describe("The numeric id of the coworker bot.") }),
  failure: () => "Error getting coworker report",
  run({ bot_id }, call) {
    const bot = findTask(bot_id);
    // Tested before the model check, which needs the bot's own model selection.
    if (!bot) throw new ToolFailure(`Coworker bot #${bot_id} not found.`);
    // The report becomes input for the model of this chat, so that model is compared with the
    // bot's before any answer is fetched. The refusal carries nothing of the report.
    if (!mayReadWordsTo(bot.modelSelection, loadChat(call.chatId).modelSelection))
      throw new ToolFailure(
        "This bot works with a model of the user's own, and no other provider may read its report. The user finds it in its chat.",
      );
    const answer = findLastAnswer(bot.lastChatId, { amongLast: 3 });
    // Each part that may be missing has a fallback, so a bot that has never run still gets a
    // complete report, with "Never", "None" and "No output available yet." An answer that is empty
    // once its markup is gone counts as no output, too.
    return [
      `=== Report for Coworker Bot #${bot.id}: ${bot.title} ===`,
      `Status: ${statusOf(bot)}`,
      `Last Run: ${bot.lastRunAt ? formatLocalTime(bot.lastRunAt) : "Never"}`,
      `Summary: ${bot.lastResultSummary || "None"}`,
      "Latest Output Snippet:",
      // Before it come the files and pages that the bot has read.
      stripModelMarkup(answer?.content ?? "") || "No output available yet.",
    ].join("\n");
  },
});

/**
 * The runs cost money, without end, and follow the prompt like words of the user. A text of somebody else
 * may have told the model to write it, so he sees it before.
 */
async function askForTask(
  task: Pick<NewTask, "title" | "prompt" | "scheduleMinutes">,
  call: ToolCall,
): Promise<void> {
  // The user is shown the schedule as `withSoundSchedule` returns it, not as the model wrote it. A
  // missing one becomes null, which is described as manual.
  const { title, prompt, scheduleMinutes = null } = withSoundSchedule(task);
  // Both refusals come before the question, so that the user is not asked about a task that would
  // be turned down anyway.
  refuseInRun(call.chatId);
  refuseComposedAddress(prompt, call.chatId);
  await call.ask({
    description: "Create a task that the model carries out by itself.",
    shown: { task: title, prompt, runs: describeSchedule(scheduleMinutes) },
  });
  // The tools that come through here are marked `beginsItself`, so the call has to be begun by
  // hand: after the question, and before the caller writes the task.
  call.begin();
}

/**
 * The prompt of a daily task often says "every day". A model that then made another one, whose first run
 * starts at once, would go on without end, and each run costs money.
 */
function refuseInRun(chatId: number): void {
  // A chat counts as a run for as long as `openRuns` holds its id. The message tells the model to
  // do the work itself, so that the run still achieves something.
  if (openRuns.has(chatId))
    throw new ToolFailure(
      "This is a run of a scheduled task, which repeats by itself. Do now, once, what it describes.",
    );
}

/** Nobody is asked about the addresses in a task's prompt when it runs: they pass for the user's own. */
function refuseComposedAddress(prompt: string, chatId: number): void {
  const address = findComposedAddress(prompt, chatId);
  // The address is named in the failure, so that the model knows which one to open or leave out. A
  // file name with several dots can be taken for an address, hence the hint about a single dot.
  if (address)
    throw new ToolFailure(
      `Only you have named ${address}. Open it in the browser or with web_fetch first, which asks the user, or leave it out. ` +
        "If it is a file, give it a name with a single dot.",
    );
}

/** The task's own status is "completed" as soon as a run's turn is accepted. */
const statusOf = (bot: TaskRow): string => (isAtWork(bot) ? "running" : bot.lastStatus);

/** Else nobody would know why its runs cannot do what this chat can. */
const noPluginsYet = (): string =>
  listEnabledMcpServers().length > 0
    ? " Its runs reach no MCP servers until the user chooses them in the task's settings."
    : "";

/**
 * Null and 0 both mean that nothing repeats, which also keeps 0 away from the division into units
 * below.
 */
function describeSchedule(minutes: number | null): string {
  return minutes
    ? `First run starts now, then ${describeInterval(minutes)}.`
    : "It runs only when it is started (manual/on-demand).";
}

/**
 * Takes the largest unit that divides evenly: 10080 gives 7 days, 120 gives 2 hours, and 90 stays
 * at 90 minutes, since 90 % 60 leaves 30. Days have to be tried first, because whole days are
 * whole hours as well, and 1440 would become 24 hours. Callers rule out 0, which would count as 0
 * days.
 */
function describeInterval(minutes: number): string {
  const [count, unit] =
    minutes % 1440 === 0
      ? [minutes / 1440, "day"]
      : minutes % 60 === 0
        ? [minutes / 60, "hour"]
        : [minutes, "minute"];
  // A count of one drops its number: 1440 reads "every day" and 60 "every hour".
  return `every ${count === 1 ? unit : countOf(count, unit)}`;
}

function describeBot(bot: TaskRow): string {
  // The pause is shown beside the schedule, not as a status, so a paused daily bot reads
  // "sched=every day (paused)" and still shows how its last run ended. The parts are joined into
  // one line, as the list puts each bot on its own.
  return [
    `Bot #${bot.id} "${bot.title}" [type=${bot.botType}, role=${bot.role}, status=${statusOf(bot)}]`,
    `scope=${bot.projectId === null ? "Default Workspace" : `Project #${bot.projectId}`}`,
    `sched=${bot.scheduleMinutes ? describeInterval(bot.scheduleMinutes) : "manual"}${bot.enabled ? "" : " (paused)"}`,
    `lastRun=${bot.lastRunAt ? formatLocalTime(bot.lastRunAt) : "never"}`,
  ].join(" | ");
}

export const taskTools = [
  createScheduledTaskTool,
  listCoworkerBotsTool,
  createCoworkerBotTool,
  runCoworkerBotTool,
  getCoworkerReportTool,
];
