/*
 * Joins tasks, missions, squads and the planner board to the host's life cycle. It supplies the
 * agent tools and request handlers, says how an app's unattended work is stopped and released, and
 * starts the recurring passes. Two schedulers and one timer are created per subsystem and shared
 * between resumeWork, which sets them going, and the cleanup steps, which stop them.
 */
import { mcpServerEvents } from "#host/agent/mcp/server-rows.ts";
import type { AgentTool } from "#host/agent/tool-set/tool.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import type { BackgroundWork } from "#host/apps/services.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { registerMissionHandlers } from "./missions/handlers.ts";
import { recoverInProgressMissions, stopMissionRunners } from "./missions/runners.ts";
import { releaseCardsOf } from "./planner/cards.ts";
import { registerPlannerHandlers } from "./planner/handlers.ts";
import { registerSquadHandlers } from "./squads/handlers.ts";
import { beginWithNetwork } from "./recurring-pass.ts";
import { createPlanningScheduler, planningIntervalMs } from "./squads/planning.ts";
import { registerTaskHandlers } from "./tasks/handlers.ts";
import { releaseTasksOf, releaseTasksOfServer } from "./tasks/records.ts";
import { recordInterruptedRuns } from "./tasks/run-task.ts";
import { createTaskScheduler, schedulerIntervalMs } from "./tasks/scheduler.ts";
import { plannerTools } from "./tools/planner.ts";
import { taskTools } from "./tools/tasks.ts";

/** Work that agents do unattended (tasks, missions, squads), and the planner board. */
export function createAutomationSubsystem(): Subsystem & {
  tools: AgentTool[];
  backgroundWork: BackgroundWork;
} {
  const tasks = createTaskScheduler();
  const planning = createPlanningScheduler();
  // Stays undefined until resumeWork has run; clearTimeout accepts that, so cleanup works without
  // it.
  let beginning: NodeJS.Timeout | undefined;
  return {
    tools: [...taskTools, ...plannerTools],
    backgroundWork: {
      name: "automation",
      // The steps for closing one app or "all" of them: settle stops the mission runners,
      // deleteRows lets go of tasks and cards, and reopen takes missions up again.
      close: (appId) => ({
        settle: () => stopMissionRunners(appId),
        deleteRows() {
          // The release functions take a single app's id, so closing everything leaves the rows as
          // they are.
          if (appId === "all") return;
          releaseTasksOf(appId);
          releaseCardsOf(appId);
        },
        // A deleted app has no missions to go on with. Otherwise the runners that settle stopped
        // have to be recovered, or they would stay idle.
        reopen: (isDeleted) => isDeleted || recoverInProgressMissions(),
      }),
    },
    registerHandlers() {
      registerTaskHandlers();
      registerPlannerHandlers();
      registerMissionHandlers();
      registerSquadHandlers();
    },
    start() {
      recordInterruptedRuns();
      // dispose must pass this same function to off, since a listener is removed by identity.
      mcpServerEvents.on("deleted", releaseTasksOfServer);
      ensureDefaultChatProject();
    },
    resumeWork() {
      tasks.start(schedulerIntervalMs);
      planning.start(planningIntervalMs);
      // Mission recovery and an extra task pass are put off through this timer, which is kept so
      // that cleanup can cancel it before it fires.
      beginning = beginWithNetwork(() => {
        recoverInProgressMissions();
        void tasks.run();
      });
    },
    dispose: () => void mcpServerEvents.off("deleted", releaseTasksOfServer),
    cleanupSteps: [
      { name: "delayed-work", run: () => clearTimeout(beginning) },
      { name: "mission-runners", run: () => stopMissionRunners("all") },
      { name: "task-scheduler", run: () => tasks.stop() },
      { name: "planning-scheduler", run: () => planning.stop() },
    ],
  };
}
