import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { AppEntry } from "#host/chat/applier/locate.ts";
import { ToolFailure } from "../tool-set/tool.ts";
import { parseMissionLedger } from "./parse-ledger.ts";
import { missionsRootPath } from "./paths.ts";

const ledgerPath = /^\.morvint\/missions\/([^/]+)\/consensus\.md$/i;

const refusal = (path: string) =>
  new ToolFailure(
    `${path} is a mission's ledger: its head, milestones and approvals belong to the application. Add lines to the other sections with search_replace.`,
  );

/** Agents add to a ledger. What the mission runs by, and the gates that hold them, stay. */
export async function assertKeepsMission(
  { relativePath, fullPath }: AppEntry,
  content: string,
): Promise<void> {
  const slug = ledgerPath.exec(relativePath)?.[1];
  if (slug === undefined) return;
  const stored = await readFile(fullPath, "utf8").catch(() => content);
  if (!isDeepStrictEqual(ownPart(stored, slug), ownPart(content, slug)))
    throw refusal(relativePath);
}

/** For an entry that is to be deleted, moved or replaced: it may be a ledger, or hold some. */
export async function assertHoldsNoMission(
  appPath: string,
  { relativePath }: Pick<AppEntry, "relativePath">,
): Promise<void> {
  const slugs = await readdir(missionsRootPath(appPath)).catch(() => []);
  for (const slug of slugs) {
    const ledger = `.morvint/missions/${slug}/consensus.md`;
    // Many disks take both spellings for the same.
    const isHeld = `${ledger}/`.toLowerCase().startsWith(`${relativePath}/`.toLowerCase());
    if (isHeld && existsSync(join(appPath, ledger))) throw refusal(ledger);
  }
}

function ownPart(text: string, slug: string) {
  const { status, milestones, approvalsPending, hitlPolicy } = parseMissionLedger(text, slug);
  return { status, milestones, approvalsPending, hitlPolicy };
}
