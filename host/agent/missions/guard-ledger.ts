/*
 * Lets a write to a mission's ledger pass only if its status, milestones, approvals and policy
 * parse the same as before; other paths are not checked.
 */
import { isDeepStrictEqual } from "node:util";
import { readProjectText } from "#host/base/project-folder.ts";
import { ledgerRefusal } from "#host/chat/applier/mission-ledgers.ts";
import { parseMissionLedger } from "./parse-ledger.ts";

const ledgerPath = /^\.morvint\/missions\/([^/]+)\/consensus\.md$/i;

/** Agents add to a ledger. What the mission runs by, and the gates that hold them, stay. */
export async function assertKeepsMission(
  folder: string,
  path: string,
  content: string,
): Promise<void> {
  const slug = ledgerPath.exec(path)?.[1];
  if (slug === undefined) return;
  // Without a stored ledger, the new text is compared with itself and passes.
  const stored = (await readProjectText(folder, path)) ?? content;
  if (!isDeepStrictEqual(ownPart(stored, slug), ownPart(content, slug))) throw ledgerRefusal(path);
}

function ownPart(text: string, slug: string) {
  const { status, milestones, approvalsPending, hitlPolicy } = parseMissionLedger(text, slug);
  return { status, milestones, approvalsPending, hitlPolicy };
}
