import { isDeepStrictEqual } from "node:util";
import { type MigrationPreview, migrationContracts } from "#bridge/contracts/migration.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import {
  ErrorKind,
  errorMessage,
  isVelkrinStudioError,
  preconditionError,
} from "#bridge/shared/errors.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { getAppWithActiveNeonBranch } from "../neon/branches.ts";
import { describeLeftOut } from "../schema-diff/noted-changes.ts";
import { breaksFormerCode } from "../sql/former-code.ts";
import { findDestructiveStatements } from "./destructive-statements.ts";
import {
  deleteMigrationPlan,
  findMigrationPlan,
  type MigrationPlan,
  storeMigrationPlan,
} from "./plan-store.ts";
import { runOnProduction } from "./run-on-production.ts";
import { activateSignIn, needsSignIn } from "./sign-in.ts";
import { computeMigrationStatements, rememberMigratedTables } from "./statements.ts";
import { findDatabases, readMigrationTarget, resolveMigrationTarget } from "./target.ts";

const logger = createLogger("migration_handlers");

export function registerMigrationHandlers(): void {
  registerContractHandler(migrationContracts.preview, (_event, { appId }) =>
    previewMigration(appId),
  );
  // The lock makes a second request for a plan find it applied, instead of applying it again.
  registerContractHandler(migrationContracts.migrate, (_event, { appId, migrationId }) =>
    withKeyedLock(`migration:${migrationId}`, () => applyMigration(appId, migrationId)),
  );
}

/** So that the first migration of a project with tables knows what was renamed since it was linked. */
export async function rememberLinkedTables(appId: number): Promise<void> {
  try {
    await planMigration(appId);
  } catch (error) {
    logger.info(`The names of app ${appId}'s tables are not known yet: ${errorMessage(error)}`);
  }
}

/** Keeps the names of the tables where both databases already have the same schema. */
async function planMigration(appId: number) {
  const { target, development, databases } = await resolveMigrationTarget(appId);
  const schema = await computeMigrationStatements(databases);
  if (schema.statements.length === 0) await rememberMigratedTables(databases, schema);
  return { target, development, schema };
}

/** Plans what gives production the schema of the app's active branch. Data is never copied. */
async function previewMigration(appId: number): Promise<MigrationPreview> {
  logger.info(`Computing migration preview for app ${appId}`);
  const { target, development, schema } = await planMigration(appId);
  const { statements: classified, committedFirst, effects, guards } = schema;
  const statements = classified.map(({ sql }) => sql);
  const destructiveStatements = findDestructiveStatements(classified);
  const activatesSignIn = await needsSignIn(statements, target);
  const transactions = [
    statements.slice(0, committedFirst),
    [...guards, ...statements.slice(committedFirst)],
  ];
  const migrationId = storeMigrationPlan({
    appId,
    transactions: transactions.filter(({ length }) => length > 0),
    target,
    development,
    schema,
    activatesSignIn,
  });
  logger.info(
    `Migration preview ${migrationId} for app ${appId}: ${statements.length} statements, ${destructiveStatements.length} destructive`,
  );
  return {
    migrationId,
    statements,
    committedFirst,
    notes: [...describeLeftOut(schema.leftOut), ...schema.notes],
    effects,
    activatesSignIn,
    outdatesPublishedApp: await breaksFormerCode(statements),
    destructiveStatements,
    hasDataLoss: destructiveStatements.length > 0,
    warningReasons: [...new Set(destructiveStatements.map(({ reason }) => reason))],
  };
}

/** Applies exactly what was previewed. After a failure the plan stays, without what is committed. */
async function applyMigration(appId: number, migrationId: string) {
  logger.info(`Applying migration ${migrationId} for app ${appId}`);
  const plan = findMigrationPlan(migrationId);
  if (!plan) {
    throw preconditionError(
      "Migration plan expired or already applied. Please start a new migration preview.",
    );
  }
  if (plan.appId !== appId) throw preconditionError("Migration plan does not belong to this app.");
  const { transactions, target } = plan;
  if (transactions.length === 0) {
    logger.info(`Schemas already in sync for app ${appId}, nothing to migrate.`);
    deleteMigrationPlan(migrationId);
    return { success: true, noChanges: true, ...(await findLaterChanges(plan)) };
  }

  const now = await readMigrationTarget(getAppWithActiveNeonBranch(appId).branch.projectId);
  if (!isDeepStrictEqual(now, target)) {
    logger.warn(
      `Migration ${migrationId} for app ${appId} rejected: production target changed since preview (project ${target.projectId}→${now.projectId}, branch ${target.prodBranchId}→${now.prodBranchId}, updatedAt ${target.prodUpdatedAt}→${now.prodUpdatedAt})`,
    );
    throw preconditionError(
      "The production database changed since this migration was previewed. Please regenerate the preview before applying.",
    );
  }

  if (plan.activatesSignIn) {
    await activateSignIn(target);
    plan.activatesSignIn = false;
    plan.target = await readMigrationTarget(target.projectId);
  }
  // Neon may fail to answer afterwards, and the next migration would tell again what this one has told.
  const databases = await findDatabases(plan.development, target);
  while (transactions[0]) {
    await runOnProduction(target, transactions[0]);
    transactions.shift();
    // This change of production is the plan's own.
    if (transactions.length > 0) plan.target = await readMigrationTarget(target.projectId);
  }
  deleteMigrationPlan(migrationId);
  await rememberMigratedTables(databases, plan.schema);
  logger.info(`Migration ${migrationId} applied successfully for app ${appId}`);
  const notes = describeLeftOut(plan.schema.leftOut);
  return { success: true, ...(notes.length > 0 && { notes }), ...(await findLaterChanges(plan)) };
}

/** Somebody may have changed development or production while the preview was read. */
async function findLaterChanges({ development, target }: MigrationPlan) {
  if (isEndToEndBuild()) return {};
  const isBehind = await findDatabases(development, target)
    .then(computeMigrationStatements)
    .then(
      ({ statements }) => statements.length > 0,
      // A change that can't be migrated is one, too.
      (error: unknown) => isVelkrinStudioError(error) && error.kind === ErrorKind.Precondition,
    );
  return isBehind ? { isBehind } : {};
}
