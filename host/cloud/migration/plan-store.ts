/*
 * Keeps previewed migrations in memory until they are applied, replaced or too old. Storing gives
 * the id that a later request uses to find its plan, and a restart of the host forgets them all.
 */
import { randomUUID } from "node:crypto";
import { createLogger } from "#host/base/logging.ts";
import type { NeonBranch } from "../app-links.ts";
import type { SchemaMigrationPlan } from "../schema-diff/plan-migration.ts";
import type { MigrationTarget } from "./target.ts";

const logger = createLogger("migration_plan_store");

const migrationPlanTtlMs = 30 * 60_000;

export interface MigrationPlan {
  appId: number;
  /** The statements of each transaction that has not run yet. */
  transactions: string[][];
  /**
   * Compared with production's state just before applying, so a change in between is noticed.
   */
  target: MigrationTarget;
  development: NeonBranch;
  schema: SchemaMigrationPlan;
  /** Before the first transaction. */
  activatesSignIn: boolean;
}

const plans = new Map<string, MigrationPlan & { createdAt: number }>();

/** Replaces the app's earlier plan, and returns the id of the new one. */
export function storeMigrationPlan(plan: MigrationPlan): string {
  // Keeps at most one plan for an app.
  for (const [id, { appId }] of plans) if (appId === plan.appId) plans.delete(id);
  const id = randomUUID();
  plans.set(id, { ...plan, createdAt: Date.now() });
  logger.info(
    `Stored migration plan ${id} for app ${plan.appId} (${plan.transactions.flat().length} statements)`,
  );
  return id;
}

/**
 * Returns the stored object, not a copy: a caller that removes finished transactions from it
 * changes what a retry finds. Expired plans are deleted only when asked for.
 */
export function findMigrationPlan(id: string): MigrationPlan | null {
  const plan = plans.get(id);
  if (!plan) return null;
  const age = Date.now() - plan.createdAt;
  if (age <= migrationPlanTtlMs) return plan;
  logger.info(`Migration plan ${id} for app ${plan.appId} expired (age ${age}ms)`);
  plans.delete(id);
  return null;
}

export function deleteMigrationPlan(id: string): void {
  plans.delete(id);
}
