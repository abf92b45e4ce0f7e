import { createHash } from "node:crypto";
import { missionSlugSchema } from "#bridge/contracts/mission.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

function assertMissionSlug(slug: string): void {
  if (!missionSlugSchema.safeParse(slug).success)
    throw new VelkrinStudioError(`Invalid mission slug '${slug}'`, ErrorKind.Validation);
}

/** A title in another script gets a digest of itself: two of them must not share a folder. */
export function slugifyMissionTitle(title: string): string {
  // Accents come after their letters, and fall away.
  const letters = title
    .normalize("NFKD")
    .replace(/\p{M}+/gu, "")
    .toLowerCase();
  const words = letters.match(/[a-z0-9]+/g) ?? [];
  if (words.length > 0 && !/(?![a-z0-9])[\p{L}\p{N}]/u.test(letters)) return words.join("-");
  const digest = createHash("sha256").update(title.trim()).digest("hex").slice(0, 8);
  return [...(words.length > 0 ? words : ["mission"]), digest].join("-");
}

/** In the project's folder, as the paths below. */
export const missionsFolder = ".morvint/missions";

export function missionFolder(slug: string): string {
  assertMissionSlug(slug);
  return `${missionsFolder}/${slug}`;
}

export const missionLedgerPath = (slug: string) => `${missionFolder(slug)}/consensus.md`;

export const missionArtifactsFolder = (slug: string) => `${missionFolder(slug)}/artifacts`;
