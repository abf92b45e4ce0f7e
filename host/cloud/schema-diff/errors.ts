export class PgSchemaDiffError extends Error {
  override name = "PgSchemaDiffError";
}

/** A change that the planner recognises and refuses. */
export class NotImplementedMigrationError extends PgSchemaDiffError {
  override name = "NotImplementedMigrationError";
}

/** The statements would fail for rows of production, or change their values. */
export class RowsInTheWayError extends NotImplementedMigrationError {
  override name = "RowsInTheWayError";
}

export class UnsupportedPostgresVersionError extends PgSchemaDiffError {
  override name = "UnsupportedPostgresVersionError";

  constructor(version: number) {
    super(
      `PostgreSQL server version ${version} is not supported; PostgreSQL 14 or newer is required`,
    );
  }
}
