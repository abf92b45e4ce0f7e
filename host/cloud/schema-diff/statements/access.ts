/*
 * Renders changes to policies, row-level security and grants as SQL, each marked as an
 * authorization change through accessChange. Creating and altering a policy share
 * alterableClauses, so both spell roles and expressions alike. Table names and escaped policy
 * names are inserted as they come and must already be quoted.
 */
import { canonicallyEqual, type Pair } from "../diff/list-diff.ts";
import type { Policy, Table, TablePrivilege } from "../model.ts";
import { quoteIdentifier } from "../names.ts";
import { type MigrationStatement, statement } from "./statement.ts";

// Who may read and write a table: policies, row-level security and grants.

export type RowSecurity = Pick<Table, "rlsEnabled" | "rlsForced">;

/**
 * The keys are the command codes that PostgreSQL stores for a policy, where `a` stands for append
 * and `w` for write.
 */
const commandKeywords = { "*": "ALL", r: "SELECT", a: "INSERT", w: "UPDATE", d: "DELETE" };

const accessChange = (sql: string) => statement(sql, "AUTHZ_UPDATE");

export function createPolicy(table: string, policy: Policy): MigrationStatement {
  const clauses = [
    `AS ${policy.isPermissive ? "PERMISSIVE" : "RESTRICTIVE"}`,
    `FOR ${commandKeywords[policy.cmd]}`,
    ...alterableClauses(policy),
  ];
  return accessChange(`CREATE POLICY ${policy.escapedName} ON ${table} ${clauses.join(" ")}`);
}

export function dropPolicy(table: string, policy: Policy): MigrationStatement {
  return accessChange(`DROP POLICY ${policy.escapedName} ON ${table}`);
}

export function alterPolicy(table: string, { old, next }: Pair<Policy>): MigrationStatement[] {
  if (canonicallyEqual(old, next)) return [];
  const before = alterableClauses(old);
  // Clauses are compared as whole strings: if only the USING expression differs, the roles and
  // WITH CHECK are not repeated.
  const changed = alterableClauses(next).filter((clause) => !before.includes(clause));
  return [accessChange([`ALTER POLICY ${next.escapedName} ON ${table}`, ...changed].join("\n\t"))];
}

export function switchRowSecurity(
  table: string,
  from: RowSecurity,
  to: RowSecurity,
): MigrationStatement[] {
  // With both flags going from off to on, this yields ENABLE, then FORCE; flags that stay the same
  // yield false and drop out.
  return [
    from.rlsForced && !to.rlsForced && "NO FORCE",
    from.rlsEnabled && !to.rlsEnabled && "DISABLE",
    !from.rlsEnabled && to.rlsEnabled && "ENABLE",
    !from.rlsForced && to.rlsForced && "FORCE",
  ]
    .filter((action) => action !== false)
    .map((action) => accessChange(`ALTER TABLE ${table} ${action} ROW LEVEL SECURITY`));
}

export function grant(table: string, { privilege, grantee, isGrantable }: TablePrivilege) {
  const option = isGrantable ? " WITH GRANT OPTION" : "";
  return accessChange(`GRANT ${privilege} ON ${table} TO ${roleName(grantee)}${option}`);
}

/**
 * Revoking a privilege also takes away its grant option, so isGrantable is not needed.
 */
export function revoke(table: string, { privilege, grantee }: TablePrivilege) {
  return accessChange(`REVOKE ${privilege} ON ${table} FROM ${roleName(grantee)}`);
}

function alterableClauses({ appliesTo, usingExpression, checkExpression }: Policy): string[] {
  return [
    `TO ${appliesTo.map(roleName).join(", ") || "PUBLIC"}`,
    usingExpression && `USING (${usingExpression})`,
    checkExpression && `WITH CHECK (${checkExpression})`,
  ].filter(Boolean);
}

/**
 * PUBLIC is a keyword here; quoted, it would name an ordinary role.
 */
function roleName(role: string): string {
  return role === "" || role === "PUBLIC" ? "PUBLIC" : quoteIdentifier(role);
}
