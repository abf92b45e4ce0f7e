import { externalError } from "#bridge/shared/errors.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppRecord, db, versions } from "#host/core/database/index.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { type NeonBranch, neonBranchOf, requireApp } from "../app-links.ts";
import { getNeonConnectionUri } from "./branches.ts";
import { failWith, queryNeon } from "./sql.ts";

const logger = createLogger("neon_timestamp_utils");

/** The time has a fixed width: two of them have the same order as texts. */
const momentQuery = `
  SELECT TO_CHAR(NOW() AT TIME ZONE 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS"Z"') AS current_timestamp,
    pg_current_xact_id()::xid::text AS transaction`;

/** A point in the history of a branch. */
export interface NeonMoment extends NeonBranch {
  time: string;
  /** The latest transaction at that time. */
  transaction: string;
}

export async function readNeonMoment(branch: NeonBranch): Promise<NeonMoment> {
  const connectionUri = await getNeonConnectionUri(branch);
  if (isEndToEndBuild())
    return { ...branch, time: new Date().toISOString().replace(/\.\d+/, ""), transaction: "0" };
  const [row] = await queryNeon(connectionUri, [momentQuery]).catch(
    failWith("Failed to retrieve timestamp from Neon"),
  );
  return {
    ...branch,
    time: String(row?.current_timestamp),
    transaction: String(row?.transaction),
  };
}

/** Lets a later restore of the app's current version bring back the data of the moment. */
export async function storeMomentOfCurrentVersion(
  app: AppRecord,
  { time, ...neonDbOrigin }: NeonMoment,
): Promise<void> {
  const { id: appId } = app;
  const commitHash = await gitResolveRef({ path: resolveAppDirectory(app) });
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

/** Call it before a change: the time marks the data that belong to the current version as it was. */
export async function storeDbTimestampAtCurrentVersion({
  appId,
}: {
  appId: number;
}): Promise<{ timestamp: string }> {
  const app = requireApp(appId);
  const branch = neonBranchOf(app);
  if (!branch) throw externalError(`App with ID ${appId} has no Neon project or branch`);
  const moment = await readNeonMoment(branch);
  await storeMomentOfCurrentVersion(app, moment);
  return { timestamp: moment.time };
}

/** Stores the time before a change that the user makes, if there is a development branch. */
export async function markDatabaseBeforeChange(app: AppRecord): Promise<void> {
  if (!app.neonProjectId || !app.neonDevelopmentBranchId) return;
  try {
    await storeDbTimestampAtCurrentVersion({ appId: app.id });
  } catch (error) {
    logger.error("Error storing Neon timestamp at current version:", error);
    throw new Error(
      `Could not store Neon timestamp at current version; database versioning functionality is not working: ${String(error)}`,
      { cause: error },
    );
  }
}
