// Missions as windows see them: the ledger, joined with the workers' runs and files.
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { asc, eq } from "drizzle-orm";
import type {
  Mission,
  MissionChatRun,
  MissionStatus,
  MissionSummaryView,
  MissionView,
} from "#bridge/contracts/mission.ts";
import { readMissionLedger } from "#host/agent/missions/ledger.ts";
import { missionFolder, missionsFolder } from "#host/agent/missions/paths.ts";
import { apps, chats, db, taskChats, type TaskRow } from "#host/core/database/index.ts";
import { type MissionProject, resolveMissionProject } from "../projects.ts";
import { listMissionArtifacts } from "./artifacts.ts";
import { loadMissionTasks } from "./mission-tasks.ts";

/** In characters. The folder may be by somebody else, and no page can lay out a word of a million letters. */
const longestText = 10_000;

const shortenTexts = (mission: Mission): Mission =>
  JSON.parse(
    JSON.stringify(mission, (_name, value: unknown) =>
      typeof value === "string" ? value.slice(0, longestText) : value,
    ),
  ) as Mission;

/** A copied or imported project has the ledger of a mission and no workers: none will ever go on there. */
const statusHere = ({ status }: Mission, workers: ReadonlyMap<string, TaskRow>): MissionStatus =>
  status === "IN PROGRESS" && workers.size === 0 ? "PAUSED" : status;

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
  ledger: Mission,
): Promise<MissionView> {
  const mission = shortenTexts(ledger);
  const tasks = loadMissionTasks(project.projectId, slug);
  const chatRuns = [...tasks].flatMap(([milestoneId, task]) =>
    listRuns(task).map((run): MissionChatRun => ({
      milestoneId,
      milestoneTitle: mission.milestones.find(({ id }) => id === milestoneId)?.title ?? task.title,
      botName: task.botName ?? task.title,
      ...run,
    })),
  );
  return {
    ...mission,
    ...locateMission(project, slug),
    status: statusHere(mission, tasks),
    milestones: mission.milestones.map((milestone) => {
      const latest = chatRuns.findLast(({ milestoneId }) => milestoneId === milestone.id);
      const { chatId = null, summary = null, lastRunAt = null } = latest ?? {};
      return { ...milestone, chatId, summary, lastRunAt };
    }),
    activeChatId: findActiveChat(chatRuns),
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
  const mission = shortenTexts(readMissionLedger(project.projectPath, slug));
  const { title, manager, createdAt, updatedAt, objective, milestones, lastError } = mission;
  const tasks = loadMissionTasks(project.projectId, slug);
  const runs = [...tasks.values()].flatMap(listRuns);
  return {
    ...locateMission(project, slug),
    title,
    status: statusHere(mission, tasks),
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
    activeChatId: findActiveChat(runs),
    latestChatId: runs.length > 0 ? Math.max(...runs.map(({ chatId }) => chatId)) : null,
  };
}

const findActiveChat = (runs: Pick<MissionChatRun, "chatId" | "status">[]): number | null =>
  runs.find(({ status }) => status === "running")?.chatId ?? null;

/** The chats of a task in their order. In earlier versions a run that had failed began again in another. */
function listRuns(task: TaskRow) {
  const runs = db
    .select({ chatId: chats.id, createdAt: chats.createdAt })
    .from(taskChats)
    .innerJoin(chats, eq(chats.id, taskChats.chatId))
    .where(eq(taskChats.taskId, task.id))
    .orderBy(asc(chats.id))
    .all();
  return runs.map(({ chatId, createdAt }, index) => {
    const isLatest = index === runs.length - 1;
    return {
      chatId,
      lastRunAt: ((chatId === task.lastChatId && task.lastRunAt) || createdAt).toISOString(),
      summary: isLatest ? task.lastResultSummary : null,
      status: isLatest ? task.lastStatus : ("failed" as const),
    };
  });
}
