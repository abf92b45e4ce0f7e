import { readFile } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import type { AppEntry } from "#host/chat/applier/locate.ts";
import { ToolFailure } from "../tool-set/tool.ts";
import { parseMissionLedger } from "./parse-ledger.ts";

const ledgerPath = /^\.morvint\/missions\/([^/]+)\/consensus\.md$/i;

/** Agents add to a ledger. What the mission runs by, and the gates that hold them, stay. */
export async function assertKeepsMission(
  { relativePath, fullPath }: AppEntry,
  content: string,
): Promise<void> {
  const slug = ledgerPath.exec(relativePath)?.[1];
  if (slug === undefined) return;
  const stored = await readFile(fullPath, "utf8").catch(() => content);
  if (!isDeepStrictEqual(ownPart(stored, slug), ownPart(content, slug)))
    throw new ToolFailure(
      `${relativePath} is a mission's ledger: its head, milestones and approvals belong to the application. Add lines to the other sections with search_replace.`,
    );
}

function ownPart(text: string, slug: string) {
  const { status, milestones, approvalsPending, hitlPolicy } = parseMissionLedger(text, slug);
  return { status, milestones, approvalsPending, hitlPolicy };
}
