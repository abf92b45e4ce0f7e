// A mission's whole state is one Markdown file in its project. All access is synchronous, so that
// no two changes of the host interleave.
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { defaultHitlPolicy, type Mission } from "#bridge/contracts/mission.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { defaultManager, historyEntry, milestoneIdAt } from "./ledger-format.ts";
import { addedSections, parseMissionLedger } from "./parse-ledger.ts";
import { missionArtifactsDir, missionLedgerPath, slugifyMissionTitle } from "./paths.ts";
import { renderMissionLedger } from "./render-ledger.ts";

const maxHistoryEntries = 100;

/** `history` holds the entries to add, newest first. */
export type MissionChange = Partial<Mission>;

export type NewMission = Pick<Mission, "title" | "objective" | "milestones" | "teamRoster"> &
  Partial<
    Pick<Mission, "slug" | "context" | "deliverables" | "projectId" | "manager" | "hitlPolicy">
  >;

export function readMissionLedger(projectPath: string, slug: string): Mission {
  const path = missionLedgerPath(projectPath, slug);
  if (!existsSync(path)) {
    const message = `Consensus file not found for mission '${slug}' at ${path}`;
    throw new VelkrinStudioError(message, ErrorKind.NotFound);
  }
  return parseMissionLedger(readFileSync(path, "utf8"), slug);
}

/** Merges a change into the ledger as it is now: an agent may have edited it at any time. */
export function writeMissionLedger(
  projectPath: string,
  slug: string,
  change: MissionChange | ((stored: Mission) => MissionChange),
): Mission {
  const stored = readMissionLedger(projectPath, slug);
  const { history = [], ...fields } = typeof change === "function" ? change(stored) : change;
  return save(projectPath, slug, {
    ...stored,
    ...fields,
    updatedAt: new Date().toISOString(),
    history: [...history, ...stored.history].slice(0, maxHistoryEntries),
  });
}

export function createMissionLedger(projectPath: string, mission: NewMission): Mission {
  const { slug = slugifyMissionTitle(mission.title), manager = defaultManager } = mission;
  if (existsSync(missionLedgerPath(projectPath, slug)))
    throw new VelkrinStudioError(`Mission '${slug}' already exists`, ErrorKind.Conflict);
  const now = new Date().toISOString();
  return save(projectPath, slug, {
    title: mission.title,
    slug,
    status: "PLANNING",
    projectId: mission.projectId ?? null,
    manager,
    createdAt: now,
    updatedAt: now,
    objective: mission.objective,
    context: mission.context ?? [],
    deliverables: mission.deliverables ?? [],
    milestones: mission.milestones,
    teamRoster: mission.teamRoster,
    approvalsPending: [],
    decisions: ["Mission created. Initiating strategic decomposition."],
    guardrails: [],
    history: [historyEntry(manager, "Mission created.")],
    hitlPolicy: mission.hitlPolicy ?? defaultHitlPolicy,
    activeBot: manager,
    nextMilestoneId: mission.milestones[0]?.id ?? milestoneIdAt(0),
    lastError: null,
  });
}

/** Whether the user has stopped the mission. */
export function isMissionHalted({ status }: Pick<Mission, "status">): boolean {
  return status === "PAUSED" || status === "ABORTED";
}

function save(projectPath: string, slug: string, mission: Mission): Mission {
  mkdirSync(missionArtifactsDir(projectPath, slug), { recursive: true });
  const path = missionLedgerPath(projectPath, slug);
  const added = existsSync(path) ? addedSections(readFileSync(path, "utf8")) : [];
  const text = [renderMissionLedger(mission), ...added.map((section) => `${section}\n`)].join("\n");
  writeWholeFileSync(path, text, { mode: 0o600 });
  publishInvalidations([{ family: "missions" }]);
  return mission;
}
