/*
 * Defines what the planning functions return, SQL text with a list of hazards, and the helpers
 * that assemble such statements into lists. Conditions can be written inline, because parts that
 * are false are filtered out. Classification then reduces a statement to additive or destructive.
 */
import { randomBytes } from "node:crypto";

/**
 * True makes a statement with that hazard destructive. The hazard type is derived from these keys,
 * so a new hazard needs an entry here before it can be used.
 */
const isDestructiveHazard = {
  ACQUIRES_ACCESS_EXCLUSIVE_LOCK: true,
  AUTHZ_UPDATE: true,
  CORRECTNESS: true,
  DELETES_DATA: true,
  HAS_UNTRACKABLE_DEPENDENCIES: true,
  INDEX_DROPPED: true,
  IMPACTS_DATABASE_PERFORMANCE: false,
  INDEX_BUILD: false,
  UPGRADING_EXTENSION_VERSION: false,
};

export type MigrationHazard = keyof typeof isDestructiveHazard;

export interface MigrationStatement {
  sql: string;
  hazards: MigrationHazard[];
}

export interface ClassifiedMigrationStatement {
  sql: string;
  type: "additive" | "destructive";
}

/** A hazard can be conditional: `statement(sql, isValid && "CORRECTNESS")`. */
export function statement(
  sql: string,
  ...hazards: (MigrationHazard | false)[]
): MigrationStatement {
  return { sql, hazards: hazards.filter((hazard) => hazard !== false) };
}

/** Flattens its arguments and leaves out those whose condition was false. */
export function inOrder(
  ...parts: (MigrationStatement | MigrationStatement[] | false)[]
): MigrationStatement[] {
  return parts.flat().filter((part) => part !== false);
}

/** 16 hexadecimal digits for the name of a temporary object. */
export function randomSuffix(): string {
  return randomBytes(8).toString("hex");
}

/**
 * Catches removals that carry no destructive hazard, such as `ALTER TABLE t DROP CONSTRAINT c`.
 */
const destructiveText = /^\s*(DROP|REVOKE|ALTER\s+(TABLE|TYPE).*\bDROP\b)/i;

export function classifyMigrationStatement({
  sql,
  hazards,
}: MigrationStatement): ClassifiedMigrationStatement {
  const isDestructive =
    hazards.some((hazard) => isDestructiveHazard[hazard]) || destructiveText.test(sql);
  return { sql, type: isDestructive ? "destructive" : "additive" };
}
