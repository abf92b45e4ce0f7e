import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { ProjectEntry } from "#host/base/project-folder.ts";

export const ledgerRefusal = (path: string) =>
  new VelkrinStudioError(
    `${path} is a mission's ledger: its head, milestones and approvals belong to the application. Add lines to the other sections with search_replace.`,
    ErrorKind.Precondition,
  );

const missions = ".morvint/missions";

export const hasMissions = async (appPath: string) =>
  (await readdir(join(appPath, missions)).catch(() => [])).length > 0;

/**
 * For an entry that is to be deleted, moved or replaced: it may be a ledger, or hold some. An agent
 * could otherwise free itself of the approvals that hold it.
 */
export async function assertHoldsNoMission(
  appPath: string,
  { relativePath }: Pick<ProjectEntry, "relativePath">,
): Promise<void> {
  for (const slug of await readdir(join(appPath, missions)).catch(() => [])) {
    const ledger = `${missions}/${slug}/consensus.md`;
    // Many disks take both spellings for the same.
    const isHeld = `${ledger}/`.toLowerCase().startsWith(`${relativePath}/`.toLowerCase());
    if (isHeld && existsSync(join(appPath, ledger))) throw ledgerRefusal(ledger);
  }
}
