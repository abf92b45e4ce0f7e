/*
 * Works out which two databases a migration runs between: the app's active Neon branch holds the
 * desired schema, the project's default branch the current one. resolveMigrationTarget finds both
 * branches and compares them before it asks for any connection URI, and only then looks for tables
 * in development. Each step that fails throws, so a returned result has passed all the checks.
 */
import { z } from "zod";
import { preconditionError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import type { NeonBranch } from "../app-links.ts";
import {
  getAppWithActiveNeonBranch,
  getNeonConnectionUri,
  getNeonProductionBranch,
} from "../neon/branches.ts";
import { executeNeonSql } from "../neon/sql.ts";
import type { MigratedDatabases } from "./statements.ts";

const logger = createLogger("migration_handlers");

/** The production branch at one moment. */
export interface MigrationTarget {
  projectId: string;
  prodBranchId: string;
  prodUpdatedAt: string;
}

export async function readMigrationTarget(projectId: string): Promise<MigrationTarget> {
  const { branchId, updatedAt } = await getNeonProductionBranch(projectId);
  return { projectId, prodBranchId: branchId, prodUpdatedAt: updatedAt };
}

/** Finds the two databases, and refuses a migration that would empty production. */
export async function resolveMigrationTarget(
  appId: number,
): Promise<{ target: MigrationTarget; development: NeonBranch; databases: MigratedDatabases }> {
  const { branch: development } = getAppWithActiveNeonBranch(appId);
  const { projectId } = development;
  const target = await readMigrationTarget(projectId);
  logger.info(
    `Resolved branches - dev: ${development.branchId}, prod: ${target.prodBranchId}, project: ${projectId}`,
  );
  // If both were the same branch, the plan would compare production with itself and find nothing
  // to do.
  if (development.branchId === target.prodBranchId) {
    throw preconditionError(
      "Active branch is the production branch. Create a development branch first.",
    );
  }

  const databases = await findDatabases(development, target);
  // Only host names may reach the log, because the URIs hold passwords. URL.parse gives null for a
  // malformed URI instead of throwing, so the log would then show undefined.
  const [devHost, prodHost] = [databases.desiredDatabaseUrl, databases.currentDatabaseUrl].map(
    (uri) => URL.parse(uri)?.hostname,
  );
  logger.info(`Connection URIs - dev host: ${devHost}, prod host: ${prodHost}`);
  // Development is the desired state, so an empty one would ask for every table of production to
  // be dropped.
  if (!(await hasTables(development))) {
    throw preconditionError(
      "Development database has no tables. Create at least one table before migrating.",
    );
  }
  return { target, development, databases };
}

export async function findDatabases(
  development: NeonBranch,
  { projectId, prodBranchId: branchId }: MigrationTarget,
): Promise<MigratedDatabases> {
  // The order of the two calls must match the names on the left: development is desired,
  // production is current. With pooled set to false, both URIs bypass Neon's pooler, which doesn't
  // keep session state between transactions.
  const [desiredDatabaseUrl, currentDatabaseUrl] = await Promise.all([
    getNeonConnectionUri({ ...development, pooled: false }),
    getNeonConnectionUri({ projectId, branchId, pooled: false }),
  ]);
  return { desiredDatabaseUrl, currentDatabaseUrl };
}

/**
 * A count may arrive as text, so "12" becomes 12. What can't be read as a number becomes 0 and
 * counts as no tables, which refuses the migration.
 */
const countSchema = z.array(z.object({ cnt: z.coerce.number().catch(0) }));

async function hasTables(branch: NeonBranch): Promise<boolean> {
  if (isEndToEndBuild()) return true;
  const statements = [
    "SELECT count(*) as cnt FROM information_schema.tables WHERE table_schema = 'public'",
  ];
  try {
    const [row] = countSchema.parse(parseJson(await executeNeonSql({ ...branch, statements })));
    return row !== undefined && row.cnt > 0;
  } catch (error) {
    // A check that fails must not pass for an answer: without knowing that tables exist, the
    // migration stops here.
    throw preconditionError("Unable to verify development table count", error);
  }
}
