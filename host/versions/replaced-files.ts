import { announceLateTexts } from "#host/git/late-texts.ts";
import { gitListReplaced, type Position, readPosition } from "#host/git/position.ts";
import { noteReplacedFiles, restartIfStale } from "#host/runner/app-run/stale-server.ts";
import { runningApps } from "#host/runner/servers/running-apps.ts";

/** By app: where git has left its files when we last looked. */
const positions = new Map<number, Position>();

async function look(appId: number, path: string): Promise<void> {
  const position = await readPosition(path).catch(() => null);
  if (position) positions.set(appId, position);
  else positions.delete(appId);
}

/** Runs what moves an app to other commits, and notes which files git replaces for that. */
export async function notingReplacedFiles<Result>(
  appId: number,
  path: string,
  move: () => Promise<Result>,
): Promise<Result> {
  const from = await readPosition(path).catch(() => null);
  const result = await move();
  await look(appId, path);
  if (from) await announceLateTexts(path, await noteFiles(appId, path, from));
  return result;
}

async function noteFiles(appId: number, path: string, from: Position): Promise<string[]> {
  const files = await gitListReplaced({ path, from }).catch(() => []);
  noteReplacedFiles(appId, files);
  return files;
}

/**
 * To be called now and then: the user switches branches and pulls commits in a terminal, too. This locks nothing,
 * or his next command would fail, and a rebase stop halfway.
 */
export async function noticeReplacedFiles(
  appId: number,
  path: string,
  commit: string | null,
): Promise<void> {
  const from = positions.get(appId);
  if (from && from.commit === commit) return;
  await look(appId, path);
  if (!from || !runningApps.has(appId)) return;
  if ((await noteFiles(appId, path, from)).length > 0) restartIfStale(appId);
}
