import { stat } from "node:fs/promises";
import type { ToolCall } from "../../tool-set/tool.ts";

type Turn = Pick<ToolCall, "requestId" | "startedAt">;

/** When the agent of a turn last saw or changed a file; before that, all are as the turn began. */
const seenAt = new Map<string, number>();
const keyOf = ({ requestId }: Turn, file: string) => `${requestId} ${file}`;

export const noteSeen = (turn: Turn, files: string[]): void => {
  for (const file of files) seenAt.set(keyOf(turn, file), Date.now());
};

/** Whether others have changed a file since. It is told only once for each change. */
export async function hasChangedUnseen(turn: Turn, file: string, fullPath: string) {
  const status = await stat(fullPath).catch(() => null);
  if (!status || status.mtimeMs <= (seenAt.get(keyOf(turn, file)) ?? turn.startedAt)) return false;
  noteSeen(turn, [file]);
  return true;
}
