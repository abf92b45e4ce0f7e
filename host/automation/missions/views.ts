// Missions as windows see them: the ledger, joined with the workers' runs and files.
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type {
  Mission,
  MissionChatRun,
  MissionSummaryView,
  MissionView,
} from "#bridge/contracts/mission.ts";
import { readMissionLedger } from "#host/agent/missions/ledger.ts";
import { missionFolder, missionsFolder } from "#host/agent/missions/paths.ts";
import { apps, db, type TaskRow } from "#host/core/database/index.ts";
import { type MissionProject, resolveMissionProject } from "../projects.ts";
import { findRunningChat } from "../tasks/run-task.ts";
import { listMissionArtifacts } from "./artifacts.ts";
import { loadMissionTasks } from "./mission-tasks.ts";

/** The folder decides where a mission belongs, whatever a copied or edited ledger says. */
export function locateMission(project: MissionProject, slug: string) {
  return { ...project, slug, missionDirPath: join(project.projectPath, missionFolder(slug)) };
}

/** Without a project: those of the default workspace, and then those of every project. */
export async function listMissions(
  projectId: number | null | undefined,
): Promise<MissionSummaryView[]> {
  const ids =
    projectId == null
      ? [
          null,
          ...db
            .select({ id: apps.id })
            .from(apps)
            .all()
            .map(({ id }) => id),
        ]
      : [projectId];
  const projects = new Map(ids.map(resolveMissionProject).map((one) => [one.projectId, one]));
  return (await Promise.all([...projects.values()].map(listMissionSummaries))).flat();
}

export async function describeMission(
  project: MissionProject,
  slug: string,
  mission: Mission,
): Promise<MissionView> {
  const tasks = loadMissionTasks(project.projectId, slug);
  const chatRuns: MissionChatRun[] = [];
  for (const [milestoneId, task] of tasks) {
    const chatId = latestChatOf(task);
    if (chatId === null) continue;
    chatRuns.push({
      milestoneId,
      milestoneTitle: mission.milestones.find(({ id }) => id === milestoneId)?.title ?? task.title,
      botName: task.botName ?? task.title,
      chatId,
      lastRunAt: task.lastRunAt?.toISOString() ?? null,
      summary: task.lastResultSummary,
      status: task.lastStatus,
    });
  }
  return {
    ...mission,
    ...locateMission(project, slug),
    milestones: mission.milestones.map((milestone) => {
      const task = tasks.get(milestone.id);
      return {
        ...milestone,
        chatId: task ? latestChatOf(task) : null,
        summary: task?.lastResultSummary ?? null,
        lastRunAt: task?.lastRunAt?.toISOString() ?? null,
      };
    }),
    activeChatId: findActiveChat(tasks),
    chatRuns,
    artifacts: await listMissionArtifacts(project.projectPath, slug),
  };
}

/** A folder without a ledger, or with a name that is no slug, is no mission. */
async function listMissionSummaries(project: MissionProject): Promise<MissionSummaryView[]> {
  const slugs = await readdir(join(project.projectPath, missionsFolder)).catch(() => []);
  const summaries = await Promise.all(
    slugs.map((slug) => summarize(project, slug).catch(() => [])),
  );
  return summaries.flat().toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt));
}

async function summarize(project: MissionProject, slug: string): Promise<MissionSummaryView> {
  const mission = readMissionLedger(project.projectPath, slug);
  const { title, status, manager, createdAt, updatedAt, objective, milestones, lastError } =
    mission;
  const tasks = loadMissionTasks(project.projectId, slug);
  const activeChatId = findActiveChat(tasks);
  const lastRun = [...tasks.values()]
    .filter(({ lastChatId }) => lastChatId !== null)
    .toSorted((a, b) => Number(a.lastRunAt) - Number(b.lastRunAt) || a.id - b.id)
    .at(-1);
  return {
    ...locateMission(project, slug),
    title,
    status,
    manager,
    createdAt,
    updatedAt,
    objective,
    lastError,
    totalMilestones: milestones.length,
    completedMilestones: milestones.filter((one) => one.status === "done").length,
    pendingApprovalsCount: mission.approvalsPending.filter((one) => one.status === "pending")
      .length,
    artifactsCount: (await listMissionArtifacts(project.projectPath, slug)).length,
    activeChatId,
    latestChatId: activeChatId ?? lastRun?.lastChatId ?? null,
  };
}

const latestChatOf = ({ id, lastChatId }: TaskRow) => findRunningChat(id) ?? lastChatId;

function findActiveChat(tasks: Map<string, TaskRow>): number | null {
  return [...tasks.values()].flatMap(({ id }) => findRunningChat(id) ?? []).at(0) ?? null;
}
