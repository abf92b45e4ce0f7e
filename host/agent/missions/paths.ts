import { join } from "node:path";
import { missionSlugSchema } from "#bridge/contracts/mission.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

function assertMissionSlug(slug: string): void {
  if (!missionSlugSchema.safeParse(slug).success)
    throw new VelkrinStudioError(`Invalid mission slug '${slug}'`, ErrorKind.Validation);
}

/** Empty for a title without letters or digits. */
export function slugifyMissionTitle(title: string): string {
  return title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

export function missionsRootPath(projectPath: string): string {
  return join(projectPath, ".morvint", "missions");
}

export function missionDirPath(projectPath: string, slug: string): string {
  assertMissionSlug(slug);
  return join(missionsRootPath(projectPath), slug);
}

export function missionLedgerPath(projectPath: string, slug: string): string {
  return join(missionDirPath(projectPath, slug), "consensus.md");
}

export function missionArtifactsDir(projectPath: string, slug: string): string {
  return join(missionDirPath(projectPath, slug), "artifacts");
}
