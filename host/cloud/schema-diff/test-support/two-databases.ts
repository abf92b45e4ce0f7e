import { type PostgresVersion, TestPostgres } from "#testing/postgres.ts";
import { applyInTransaction } from "../apply-migration.ts";
import { withNotedChanges } from "../data-changes.ts";
import { planSchemaMigration, type SchemaMigrationRequest } from "../plan-migration.ts";

/** Production, which is the current one, and development, which is the desired one, on one server. */
export class TwoDatabases {
  readonly postgres: TestPostgres;
  current = "";
  desired = "";

  constructor(version: PostgresVersion) {
    this.postgres = new TestPostgres(version);
  }

  async start(): Promise<void> {
    await this.postgres.start();
    await this.postgres.query("postgres", "CREATE ROLE reader; CREATE ROLE writer");
    // Databases of users may be anywhere.
    await this.postgres.query("postgres", "ALTER ROLE postgres SET timezone TO 'Indian/Maldives'");
    // Each dump would read all of this, and then leave it out.
    await this.postgres.query(
      "template1",
      "DELETE FROM pg_description; DELETE FROM pg_collation WHERE collname LIKE '%-x-icu'; DROP SCHEMA information_schema CASCADE",
    );
    this.current = await this.postgres.createDatabase();
    this.desired = await this.postgres.createDatabase();
  }

  async setUp(currentSql: string, desiredSql: string): Promise<void> {
    const empty =
      "DROP SCHEMA IF EXISTS public, extra, morvint_studio CASCADE; CREATE SCHEMA public;";
    await Promise.all([this.production(empty + currentSql), this.development(empty + desiredSql)]);
  }

  production(sql: string) {
    return this.postgres.query(this.current, sql);
  }

  development(sql: string) {
    return this.postgres.query(this.desired, sql);
  }

  /** Runs statements in development as the application does. */
  async develop(statements: string[]): Promise<void> {
    await this.development((await withNotedChanges(statements)).join("; "));
  }

  request(): SchemaMigrationRequest {
    return {
      currentDatabaseUrl: this.postgres.url(this.current),
      desiredDatabaseUrl: this.postgres.url(this.desired),
      excludeSchemas: ["morvint_studio"],
    };
  }

  /** Its notes are also those about single changes that are left out. */
  async plan(options: Partial<SchemaMigrationRequest> = {}) {
    const planned = await planSchemaMigration({ ...this.request(), ...options });
    const leftOut = planned.leftOut.map(({ text }) => text);
    return { ...planned, notes: [...planned.notes, ...leftOut] };
  }

  /** Returns the plan that it has applied. */
  async migrate() {
    const planned = await this.plan();
    const { statements, committedFirst } = planned;
    const sql = statements.map((statement) => statement.sql);
    await this.postgres.withClient(this.current, async (client) => {
      await applyInTransaction(client, sql.slice(0, committedFirst));
      await applyInTransaction(client, sql.slice(committedFirst));
    });
    return planned;
  }
}
