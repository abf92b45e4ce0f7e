import { readFile } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import type { AppEntry } from "#host/chat/applier/locate.ts";
import { ledgerRefusal } from "#host/chat/applier/mission-ledgers.ts";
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
    throw ledgerRefusal(relativePath);
}

function ownPart(text: string, slug: string) {
  const { status, milestones, approvalsPending, hitlPolicy } = parseMissionLedger(text, slug);
  return { status, milestones, approvalsPending, hitlPolicy };
}
