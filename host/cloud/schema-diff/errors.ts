export class PgSchemaDiffError extends Error {
  override name = "PgSchemaDiffError";
}

/** A change that the planner recognises and refuses. */
export class NotImplementedMigrationError extends PgSchemaDiffError {
  override name = "NotImplementedMigrationError";
}

export class DuplicateIdentifierError extends PgSchemaDiffError {
  override name = "DuplicateIdentifierError";

  constructor(identifier: string) {
    super(`multiple objects have identifier ${identifier}`);
  }
}

export class UnsupportedPostgresVersionError extends PgSchemaDiffError {
  override name = "UnsupportedPostgresVersionError";

  constructor(version: number) {
    super(
      `PostgreSQL server version ${version} is not supported; PostgreSQL 14 or newer is required`,
    );
  }
}
