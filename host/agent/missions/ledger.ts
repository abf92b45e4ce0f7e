// A mission's whole state is one Markdown file in its project. All access is synchronous, so that
// no two changes of the host interleave.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { defaultHitlPolicy, type Mission } from "#bridge/contracts/mission.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { readProjectTextSync, writeProjectFileSync } from "#host/base/project-folder.ts";
import { defaultManager, historyEntry, milestoneIdAt } from "./ledger-format.ts";
import { addedSections, parseMissionLedger } from "./parse-ledger.ts";
import { missionArtifactsFolder, missionLedgerPath, slugifyMissionTitle } from "./paths.ts";
import { renderMissionLedger } from "./render-ledger.ts";

/**
 * Entries stand newest first, so cutting at this length drops the oldest: 2 new ones on 99 stored
 * make 101, and the last goes.
 */
const maxHistoryEntries = 100;

/** `history` holds the entries to add, newest first. */
export type MissionChange = Partial<Mission>;

/**
 * The first four fields must be given; createMissionLedger fills in the others when they are
 * absent.
 */
export type NewMission = Pick<Mission, "title" | "objective" | "milestones" | "teamRoster"> &
  Partial<
    Pick<Mission, "slug" | "context" | "deliverables" | "projectId" | "manager" | "hitlPolicy">
  >;

export function readMissionLedger(projectPath: string, slug: string): Mission {
  const path = missionLedgerPath(slug);
  const text = readProjectTextSync(projectPath, path);
  // Compared with null, since an empty file is a ledger too: the parser turns "" into a mission of
  // defaults. Only an absent file is reported as not found.
  if (text !== null) return parseMissionLedger(text, slug);
  const message = `Consensus file not found for mission '${slug}' at ${join(projectPath, path)}`;
  throw new VelkrinStudioError(message, ErrorKind.NotFound);
}

/** Merges a change into the ledger as it is now: an agent may have edited it at any time. */
export function writeMissionLedger(
  projectPath: string,
  slug: string,
  change: MissionChange | ((stored: Mission) => MissionChange),
): Mission {
  const stored = readMissionLedger(projectPath, slug);
  // The function form sees the ledger just read, so it can build on lists that have changed
  // meanwhile. `history` is taken out here because it is put before the stored entries; a list in
  // `fields` replaces the stored one whole.
  const { history = [], ...fields } = typeof change === "function" ? change(stored) : change;
  // The order of the spreads decides: changed fields win over stored ones, and `updatedAt` comes
  // after both, so a change cannot set it.
  return save(projectPath, slug, {
    ...stored,
    ...fields,
    updatedAt: new Date().toISOString(),
    history: [...history, ...stored.history].slice(0, maxHistoryEntries),
  });
}

export function createMissionLedger(projectPath: string, mission: NewMission): Mission {
  const { slug = slugifyMissionTitle(mission.title), manager = defaultManager } = mission;
  // Checked before anything is written, as `save` would replace the ledger of the existing
  // mission.
  if (readProjectTextSync(projectPath, missionLedgerPath(slug)) !== null)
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

/**
 * Writes the file whole. The path comes from the `slug` argument, not from the one inside the
 * mission, which may have been edited in the file.
 */
function save(projectPath: string, slug: string, mission: Mission): Mission {
  const path = missionLedgerPath(slug);
  // A Mission has no field for foreign sections, so they must be fetched from the old file before
  // it is overwritten. A new mission has no file, and "" yields none.
  const added = addedSections(readProjectTextSync(projectPath, path) ?? "");
  const text = [renderMissionLedger(mission), ...added.map((section) => `${section}\n`)].join("\n");
  writeProjectFileSync(projectPath, path, text, { mode: 0o600 });
  mkdirSync(join(projectPath, missionArtifactsFolder(slug)), { recursive: true });
  // Comes after the write, so that whoever reads again on this signal finds the new state.
  publishInvalidations([{ family: "missions" }]);
  return mission;
}
