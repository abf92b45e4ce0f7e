import { isFile } from "#host/apps/changes/entries.ts";
import { beginApplying } from "#host/apps/changes/record.ts";
import { carryOut, planReversal } from "#host/apps/changes/reversal.ts";
import { locateAll, writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import type { FileNews } from "#host/core/database/index.ts";
import { listReplacedPaths } from "./change-files.ts";

/**
 * An approval that ended before its version, as by a failed commit, a full disk or a crash, has left its
 * changes in the files. They are taken back before the answer is applied anew: its edits would be made
 * twice. Returns what the files held before it. What was changed in the same places since stays.
 */
export async function takeBackAttempt({
  app,
  requestId,
  response,
}: {
  app: { id: number };
  requestId: string;
  response: string;
}): Promise<FileNews["texts"]> {
  const recorded = await beginApplying(requestId);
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
