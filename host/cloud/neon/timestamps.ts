import { and, eq, gte, sql } from "drizzle-orm";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppRecord, db, messages, versions } from "#host/core/database/index.ts";
import { gitCurrentBranch, gitResolveRef } from "#host/git/refs.ts";
import { listUncommittedPaths } from "#host/git/uncommitted.ts";
import type { NeonBranch } from "../app-links.ts";
import { waitForService } from "../wait-for-service.ts";
import { getNeonConnectionUri } from "./branches.ts";
import { failWith, queryNeon } from "./sql.ts";

const logger = createLogger("neon_timestamp_utils");

/**
 * The time has a fixed width: two of them have the same order as texts. It is the first millisecond that
 * has all that is committed by now. What is not, belongs to later transactions than the one that is named.
 */
const momentQuery = `
  SELECT TO_CHAR((clock_timestamp() + '1 ms') AT TIME ZONE 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"') AS current_timestamp,
    ((txid_snapshot_xmin(txid_current_snapshot()) - 1) % (1::bigint << 32))::text AS transaction`;

/** A point in the history of a branch. */
export interface NeonMoment extends NeonBranch {
  time: string;
  /** All changes by later ones are newer. */
  transaction: string;
  /** For a version: the files had changed by then, so that later SQL is not for it. */
  isLeft?: boolean;
}

export async function readNeonMoment(branch: NeonBranch): Promise<NeonMoment> {
  const connectionUri = await getNeonConnectionUri(branch);
  if (isEndToEndBuild()) return { ...branch, time: new Date().toISOString(), transaction: "0" };
  const [row] = await queryNeon(connectionUri, [momentQuery]).catch(
    failWith("Failed to retrieve timestamp from Neon"),
  );
  return {
    ...branch,
    time: String(row?.current_timestamp),
    transaction: String(row?.transaction),
  };
}

const readCurrentVersion = (app: AppRecord) => gitResolveRef({ path: resolveAppDirectory(app) });

/** Lets a later restore of a version of the app, the current one by default, bring back the data of the moment. */
export async function storeMomentOfVersion(
  app: AppRecord,
  { time, ...neonDbOrigin }: NeonMoment,
  version?: string,
): Promise<void> {
  const { id: appId } = app;
  const commitHash = version ?? (await readCurrentVersion(app));
  const moment = { neonDbTimestamp: time, neonDbOrigin };
  db.insert(versions)
    .values({ appId, commitHash, ...moment })
    .onConflictDoUpdate({
      target: [versions.appId, versions.commitHash],
      set: { ...moment, updatedAt: new Date() },
    })
    .run();
  logger.info(`Stored timestamp ${time} for commit ${commitHash} in app ${appId}`);
}

/**
 * Call it before a change: the moment marks the data that belong to the current version as it was. They
 * are those of the development branch, also while the app works on another one.
 */
export async function markCurrentVersion(app: AppRecord): Promise<NeonMoment> {
  // There may be a newer one by the time that Neon responds.
  const version = await readCurrentVersion(app);
  const changed = await listUncommittedPaths({ path: resolveAppDirectory(app) });
  return markVersion(app, version, changed.length > 0);
}

/** How often a branch has gone back to an earlier moment. */
const returns = new Map<string, number>();

/** Call it once a branch has gone back: what is being marked must not get the older data. */
export const noteReturn = (branchId: string) =>
  returns.set(branchId, (returns.get(branchId) ?? 0) + 1);

/** `isLeft` when the files are no longer those of the version: what SQL does from then on is not for it. */
async function markVersion(
  app: AppRecord,
  commitHash: string,
  isLeft: boolean,
): Promise<NeonMoment> {
  const { neonProjectId: projectId, neonDevelopmentBranchId: branchId } = app;
  if (!projectId || !branchId)
    throw externalError(`App with ID ${app.id} has no Neon project or development branch`);
  // Who looks at an earlier version works with a copy of its data.
  const isOnBranch = (await gitCurrentBranch({ path: resolveAppDirectory(app) })) !== null;
  const returnsBefore = returns.get(branchId);
  const moment = await readNeonMoment({ projectId, branchId });
  if (!isOnBranch || returns.get(branchId) !== returnsBefore) return moment;
  const isVersion = and(eq(versions.appId, app.id), eq(versions.commitHash, commitHash));
  const { neonDbTimestamp, neonDbOrigin } = db.select().from(versions).where(isVersion).get() ?? {};
  const wasLeft = neonDbTimestamp && neonDbOrigin?.branchId === branchId && neonDbOrigin.isLeft;
  // Until SQL runs for other files, the schema is its own, and the later moment has more of its rows.
  if (!isLeft || !wasLeft || !hasSqlSince(neonDbTimestamp, branchId))
    await storeMomentOfVersion(app, { ...moment, isLeft }, commitHash);
  return moment;
}

/** Whether an answer has changed the branch since, and that was not taken back. */
function hasSqlSince(time: string, branchId: string): boolean {
  const isOfBranch = sql`${messages.sqlRun} ->> 'database' = ${branchId}`;
  const later = and(gte(messages.databaseTime, time), isOfBranch);
  return db.select({ id: messages.id }).from(messages).where(later).get() !== undefined;
}

/**
 * Does the same before a change that concerns files alone. It never fails: while Neon is down, the version
 * keeps no data, or those of an earlier moment, and a restore says so.
 */
export const markDatabaseBeforeChange = (app: AppRecord): Promise<void> =>
  markIfPossible(app, () => markCurrentVersion(app));

/** Does so after a commit, which leaves the data as they are. */
export const markDatabaseAfterCommit = (app: AppRecord, commit: string): Promise<void> =>
  markIfPossible(app, async () => {
    const former = await gitResolveRef({ path: resolveAppDirectory(app), ref: `${commit}^` });
    return markVersion(app, former, true);
  });

async function markIfPossible(app: AppRecord, mark: () => Promise<unknown>): Promise<void> {
  if (!app.neonProjectId || !app.neonDevelopmentBranchId) return;
  await waitForService("neon", mark()).catch((error: unknown) =>
    logger.warn(`A version of app ${app.id} keeps no data:`, errorMessage(error)),
  );
}
