import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppRecord, db, versions } from "#host/core/database/index.ts";
import { gitResolveRef } from "#host/git/refs.ts";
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
  const { neonProjectId: projectId, neonDevelopmentBranchId: branchId } = app;
  if (!projectId || !branchId)
    throw externalError(`App with ID ${app.id} has no Neon project or development branch`);
  // There may be a newer one by the time that Neon responds.
  const version = await readCurrentVersion(app);
  const moment = await readNeonMoment({ projectId, branchId });
  await storeMomentOfVersion(app, moment, version);
  return moment;
}

/**
 * Does the same before a change that concerns files alone. It never fails: while Neon is down, the version
 * keeps no data, or those of an earlier moment, and a restore says so.
 */
export async function markDatabaseBeforeChange(app: AppRecord): Promise<void> {
  if (!app.neonProjectId || !app.neonDevelopmentBranchId) return;
  await waitForService("neon", markCurrentVersion(app)).catch((error: unknown) =>
    logger.warn(`The current version of app ${app.id} keeps no data:`, errorMessage(error)),
  );
}
