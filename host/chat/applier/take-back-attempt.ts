import { isFile } from "#host/apps/changes/entries.ts";
import type { EntryChange } from "#host/apps/changes/entries.ts";
import { beginApplying, readAttempts } from "#host/apps/changes/record.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { carryOut, planReversal } from "#host/apps/changes/reversal.ts";
import { locateAll, writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import type { FileNews } from "#host/core/database/index.ts";
import { listReplacedPaths } from "./change-files.ts";

interface Attempt {
  app: { id: number };
  requestId: string;
  response: string;
}

/**
 * An approval that ended before its version, as by a failed commit, a full disk or a crash, has left its
 * changes in the files. They are taken back before the answer is applied anew: its edits would be made
 * twice. Returns what the files held before it. What was changed in the same places since stays.
 */
export async function takeBackAttempt(attempt: Attempt): Promise<FileNews["texts"]> {
  return takeBack(attempt, await beginApplying(attempt.requestId));
}

/** The same for an answer that is rejected after its approval has failed. */
export async function takeBackRejected(attempt: Attempt): Promise<void> {
  const recorded = (await readAttempts(attempt.requestId)) ?? [];
  const claim = { appId: attempt.app.id, operation: "reject-response" };
  const resources = [readResourceClaim("app-path"), "repository" as const];
  await appOperationCoordinator.run({ ...claim, resources }, () => takeBack(attempt, recorded));
}

async function takeBack(
  { app, requestId, response }: Attempt,
  recorded: EntryChange[],
): Promise<FileNews["texts"]> {
  if (recorded.length === 0) return {};
  const places = listReplacedPaths(response);
  const turn = { appId: app.id, requestId };
  const { result } = await writeForTurn(turn, "apply-response", places, async (folder) => {
    const own = await locateAll(folder, places);
    const isOwn = ({ path }: { path: string }) =>
      own.some((place) => `${path}/`.startsWith(`${place}/`) || place.startsWith(`${path}/`));
    const changes = recorded.filter(isOwn);
    const { steps, overlapping } = await planReversal(folder, changes);
    await carryOut(folder, { steps: steps.filter(({ path }) => !overlapping.includes(path)) });
    return changes;
  });
  const texts = result.toReversed().flatMap(({ path, before }) => {
    const isText = before === null || isFile(before);
    return isText ? [[path, before?.id ?? null] as const] : [];
  });
  return Object.fromEntries(texts);
}
