/*
 * Finds out whether a migration needs Neon Auth on production, and activates it there. The check
 * belongs to the preview and changes nothing; activation has to precede the statements, which may
 * refer to the users' tables.
 */
import { externalError } from "#bridge/shared/errors.ts";
import { ensureNeonAuth } from "../neon/auth.ts";
import { ignoreNotFound } from "../neon/branches.ts";
import { getNeonClient } from "../neon/client.ts";
import { failWith } from "../neon/sql.ts";
import type { MigrationTarget } from "./target.ts";

const productionOf = ({ projectId, prodBranchId: branchId }: MigrationTarget) => ({
  projectId,
  branchId,
});

/** Neon Auth keeps its users in a schema of its own, and creates that in each branch by itself. */
export async function needsSignIn(statements: string[], target: MigrationTarget): Promise<boolean> {
  // Without a mention of the schema, Neon isn't asked at all.
  if (!statements.some((sql) => /\bneon_auth\b/.test(sql))) return false;
  // Not found becomes undefined, meaning not yet active.
  const auth = await (await getNeonClient()).getAuth(productionOf(target)).catch(ignoreNotFound);
  return auth === undefined;
}

export async function activateSignIn(target: MigrationTarget): Promise<void> {
  const baseUrl = await ensureNeonAuth(productionOf(target)).catch(
    failWith("Failed to activate Neon Auth on the production branch"),
  );
  // An answer without an address counts as a failure, too.
  if (!baseUrl) throw externalError("Neon Auth could not be activated on the production branch.");
}
