/*
 * Serves a management API for projects and branches, and an SQL endpoint, on top of a real
 * PostgreSQL. respond hands "/sql" to #runSql, which learns the branch from a connection string in
 * a header; other paths need a bearer token and go through the route table. A new branch starts
 * from its parent's database as template. SQL that reads the current time also leaves a copy of
 * the database under that time, and #restore can later bring a branch back to such a copy. The
 * maps of projects and branches are the state that all of this shares.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type * as api from "@neondatabase/api-client";
import { DatabaseError } from "pg";
import { newestPostgres, TestPostgres } from "../postgres.ts";
import { hasValidToken } from "./oauth-relay.ts";
import { dispatch, found, Refusal, type Routes } from "./routes.ts";
import type { LocalService } from "./server.ts";

/**
 * The id stays for life, but a restore replaces the database, so look the database up for each use
 * and don't keep its name. Handlers return the object whole, with the service's own fields beside
 * those of the API.
 */
export interface LocalNeonBranch extends Pick<
  api.Branch,
  "id" | "project_id" | "name" | "default" | "parent_id" | "updated_at"
> {
  /** In `postgres`. */
  database: string;
  /** Copies of the database, by the times that were read from it. */
  history: Map<string, string>;
  /** Set once Neon Auth is active. */
  auth?: Partial<api.NeonAuthEmailAndPasswordConfig>;
  domains: string[];
}

type Project = Pick<api.Project, "id" | "name" | "region_id" | "created_at" | "org_id">;
type Query = { query: string; params: unknown[] };

/**
 * The defaults. A branch's "auth" holds just what was changed and is spread over these;
 * "satisfies" makes the compiler demand every key that the API's type has.
 */
const emailConfig = {
  enabled: true,
  email_verification_method: "otp",
  require_email_verification: false,
  auto_sign_in_after_verification: true,
  send_verification_email_on_sign_up: false,
  send_verification_email_on_sign_in: false,
  disable_sign_up: false,
} satisfies Record<keyof api.NeonAuthEmailAndPasswordConfig, unknown>;

/** As many as the free plan allows a project. */
const branchLimit = 10;

/** What Neon Auth creates in the branch. */
const authSchema = `
  CREATE SCHEMA IF NOT EXISTS neon_auth;
  CREATE TABLE IF NOT EXISTS neon_auth."user" (
    id uuid PRIMARY KEY DEFAULT gen_random_uuid(), name text NOT NULL, email text NOT NULL UNIQUE
  )`;

const bodyOf = async <T>(request: Request) => (await request.json()) as T;

/** Neon's management API and SQL endpoint. Each branch is a database of a real PostgreSQL. */
export class NeonService implements LocalService {
  readonly path = "/neon";
  readonly postgres = new TestPostgres(newestPostgres);
  readonly projects = new Map<string, Project>();
  readonly branches = new Map<string, LocalNeonBranch>();
  /**
   * Projects and branches share the counter: the first project is "project-1" and its main branch
   * "br-2".
   */
  #lastId = 0;

  env(url: string) {
    return { MORVINT_NEON_API_URL: url, MORVINT_NEON_SQL_URL: `${url}/sql` };
  }

  start = () => this.postgres.start();
  stop = () => this.postgres.stop();

  /** Returns the new project's default branch. */
  addProject(name: string): Promise<LocalNeonBranch> {
    const id = `project-${++this.#lastId}`;
    const created_at = new Date().toISOString();
    // Must come before #addBranch, which looks the project up to count its branches.
    this.projects.set(id, { id, name, region_id: "aws-us-east-2", org_id: "org", created_at });
    return this.#addBranch({ project_id: id, name: "main" });
  }

  addBranch(parent: LocalNeonBranch, name: string): Promise<LocalNeonBranch> {
    // The template is the parent's database as it is now, after any restore.
    const { id: parent_id, project_id, database } = parent;
    return this.#addBranch({ project_id, name, parent_id }, database);
  }

  query(branchId: string, sql: string) {
    return this.postgres.query(found(this.branches.get(branchId)).database, sql);
  }

  /** An address that connects. Its password stands for a secret, and its domain marks it as Neon's. */
  connectionUri({ id, database }: LocalNeonBranch): string {
    // The first "@" ends the user's name, so the password goes in front of it.
    const url = this.postgres.url(database).replace("@", ":neon-password@");
    // #runSql finds the branch by the "br-…" before ".neon.tech"; changing the form here means
    // changing the pattern there.
    return `${url}?sslmode=disable&application_name=${id}.neon.tech`;
  }

  respond(request: Request, path: string): Promise<Response> | Response {
    // Comes before the token check, because SQL requests are told apart by their connection
    // string.
    if (path === "/sql") return this.#runSql(request);
    if (hasValidToken(request)) return dispatch(this.#routes, `${request.method} ${path}`, request);
    const message = "supplied credentials do not pass authentication";
    return Response.json({ message }, { status: 401 });
  }

  readonly #routes: Routes<Request> = {
    "GET /users/me/organizations": () => ({ organizations: [{ id: "org" }] }),
    "GET /projects": () => ({ projects: [...this.projects.values()] }),
    "POST /projects": async (request) => {
      const { project } = await bodyOf<api.ProjectCreateRequest>(request);
      const branch = await this.addProject(found(project.name));
      return { project: this.projects.get(branch.project_id), ...this.#created(branch) };
    },
    "GET /projects/*": (_, id) => ({ project: found(this.projects.get(id)) }),
    "DELETE /projects/*": (_, id) => {
      // #branchesOf returns a new array, so deleting from the map does not disturb the loop. It
      // also looks the project up first, so an unknown id deletes nothing.
      for (const branch of this.#branchesOf(id)) this.branches.delete(branch.id);
      this.projects.delete(id);
    },
    "GET /projects/*/connection_uri": (request, project) => {
      const branch = this.#branch(project, new URL(request.url).searchParams.get("branch_id"));
      return { uri: this.connectionUri(branch) } satisfies api.ConnectionURIResponse;
    },
    "GET /projects/*/branches": (_, project) => ({ branches: this.#branchesOf(project) }),
    "POST /projects/*/branches": async (request, project) => {
      const { name, parent_id } = found((await bodyOf<api.BranchCreateRequest>(request)).branch);
      // The parent has to be named: without parent_id no branch matches, and found gets undefined.
      return this.#created(await this.addBranch(this.#branch(project, parent_id), found(name)));
    },
    "GET /projects/*/branches/*": (_, project, id) => ({ branch: this.#branch(project, id) }),
    "DELETE /projects/*/branches/*": (_, project, id) => {
      // A branch goes only after its children, or their parent_id would point to nothing.
      if (this.#childrenOf(this.#branch(project, id)).length > 0)
        throw new Refusal(422, "cannot delete branch that has children");
      this.branches.delete(id);
    },
    "POST /projects/*/branches/*/restore": async (request, project, id) => ({
      branch: await this.#restore(this.#branch(project, id), await bodyOf(request)),
    }),
    "GET /projects/*/branches/*/roles": () => ({ roles: [{ name: "neondb_owner" }] }),
    "GET /projects/*/branches/*/databases": () => ({ databases: [{ name: "neondb" }] }),
    "GET /projects/*/branches/*/auth": (_, project, id) => {
      // Undefined until Neon Auth is enabled; an empty object already counts as active.
      found(this.#branch(project, id).auth);
      return { base_url: `https://${id}.auth.test` };
    },
    "POST /projects/*/branches/*/auth": async (request, project, id) => {
      found((await bodyOf<api.EnableNeonAuthIntegrationRequest>(request)).auth_provider);
      // Active, with nothing changed from emailConfig. Enabling again therefore drops earlier
      // changes. New branches start without this, even if their parent has it.
      this.#branch(project, id).auth = {};
      // The database may hold the schema already, from an earlier call or from its template, which
      // is why the SQL creates only what is missing.
      await this.query(id, authSchema);
      return { base_url: `https://${id}.auth.test` };
    },
    "GET /projects/*/branches/*/auth/email_and_password": (_, project, id) => ({
      ...emailConfig,
      ...found(this.#branch(project, id).auth),
    }),
    "PATCH /projects/*/branches/*/auth/email_and_password": async (request, project, id) => ({
      ...emailConfig,
      ...Object.assign(found(this.#branch(project, id).auth), await bodyOf<object>(request)),
    }),
    "GET /projects/*/branches/*/auth/domains": (_, project, id) => ({
      domains: this.#branch(project, id).domains.map((domain) => ({ domain })),
    }),
    "POST /projects/*/branches/*/auth/domains": async (request, project, id) => {
      const added = await bodyOf<api.NeonAuthAddDomainToRedirectURIWhitelistRequest>(request);
      found(added.auth_provider);
      // A domain that is added twice is listed twice.
      this.#branch(project, id).domains.push(added.domain);
    },
  };

  #branchesOf(project: string): LocalNeonBranch[] {
    // Tells an unknown project from one without branches, which gives an empty list.
    found(this.projects.get(project));
    return [...this.branches.values()].filter(({ project_id }) => project_id === project);
  }

  #childrenOf({ id, project_id }: LocalNeonBranch): LocalNeonBranch[] {
    return this.#branchesOf(project_id).filter(({ parent_id }) => parent_id === id);
  }

  #branch(project: string, id: string | null | undefined): LocalNeonBranch {
    // Searches only within the project, so the id of another project's branch is not found, and
    // neither is null.
    return found(this.#branchesOf(project).find((branch) => branch.id === id));
  }

  #created(branch: LocalNeonBranch) {
    return { branch, connection_uris: [{ connection_uri: this.connectionUri(branch) }] };
  }

  async #addBranch(
    place: Pick<LocalNeonBranch, "project_id" | "name" | "parent_id">,
    template?: string,
  ): Promise<LocalNeonBranch> {
    // The default branch counts too: with nine branches a tenth is made, with ten the call is
    // refused. A restore that keeps the old state under a name passes through here as well.
    if (this.#branchesOf(place.project_id).length >= branchLimit)
      throw new Refusal(422, "branches limit exceeded");
    // A branch without a parent is its project's default. The id is taken before the wait for the
    // database, so calls that overlap get different ids.
    const branch = {
      ...place,
      id: `br-${++this.#lastId}`,
      default: !place.parent_id,
      updated_at: new Date().toISOString(),
      database: await this.postgres.createDatabase(template),
      history: new Map<string, string>(),
      domains: [],
    };
    // Registered only once its database exists; if creating that fails, no branch is left behind.
    this.branches.set(branch.id, branch);
    return branch;
  }

  async #restore(branch: LocalNeonBranch, request: api.BranchRestoreRequest) {
    // The source may be the branch itself or another one of the same project.
    const source = this.#branch(branch.project_id, request.source_branch_id);
    // The timestamp has to equal one that #keepCopy stored, character for character. Times in
    // between have no copy and are refused.
    const copy = source.history.get(request.source_timestamp ?? "");
    if (!copy)
      throw new Refusal(400, 'timestamp is before retention window; retention_window:"6h0m0s"');
    // Read before the old state gets a branch of its own, so the list holds just the children that
    // have to move.
    const children = this.#childrenOf(branch);
    const { preserve_under_name: name } = request;
    // Only a childless branch that is restored from another one can do without a name for its old
    // state.
    if (!name && (source === branch || children.length > 0))
      throw new Refusal(400, "preserve_under_name is required");
    let { parent_id } = branch;
    if (name) {
      const { project_id, database } = branch;
      // The old state becomes a branch under the former parent and takes over the children. Say
      // "br-5" under "br-2" has the child "br-6": the old state becomes "br-7" under "br-2",
      // "br-6" moves under "br-7", and the answer shows "br-5" under "br-7".
      parent_id = (await this.#addBranch({ project_id, name, parent_id }, database)).id;
      for (const child of children) child.parent_id = parent_id;
    }
    // The new database is made from the copy, and the copy stays in the history, so the same time
    // can be restored again.
    branch.database = await this.postgres.createDatabase(copy);
    // Only for a moment is the branch itself a child of its former state.
    return { ...branch, parent_id };
  }

  async #runSql(request: Request): Promise<Response> {
    const uri = request.headers.get("Neon-Connection-String") ?? "";
    // An application_name of "br-2.neon.tech" gives "br-2". Without the header nothing matches,
    // and found gets undefined.
    const branch = found(this.branches.get(/(br-\d+)\.neon\.tech/.exec(uri)?.[1] ?? ""));
    const body = await bodyOf<Query | { queries: Query[] }>(request);
    try {
      // A batch runs in one transaction and returns a list of results; a single query runs without
      // BEGIN and returns its result alone.
      if ("queries" in body) {
        const readOnly = request.headers.get("Neon-Batch-Read-Only") === "true";
        const begin = readOnly ? "BEGIN READ ONLY" : "BEGIN";
        return Response.json({ results: await this.#run(branch, body.queries, begin) });
      }
      // Reading the time is the sign that a caller may want to come back to this moment. Inside a
      // batch it keeps no copy.
      if (body.query.includes("AS current_timestamp"))
        return Response.json(await this.#keepCopy(branch, body));
      return Response.json((await this.#run(branch, [body]))[0]);
    } catch (error) {
      // Errors that PostgreSQL reports become an answer with their code; anything else is a
      // failure of the service and is thrown on.
      if (!(error instanceof DatabaseError)) throw error;
      return Response.json({ message: error.message, code: error.code }, { status: 400 });
    }
  }

  /** Stands in for Neon's history. Waits for a second that has no copy yet. */
  async #keepCopy(branch: LocalNeonBranch, timeQuery: Query) {
    for (;;) {
      // Asked anew in each round, or the time would never move on. Rows are arrays, so this reads
      // the first column of the first row.
      const [result] = await this.#run(branch, [timeQuery]);
      const time = String(result?.rows[0]?.[0]);
      // The time is the only key. A second read within the same second would otherwise put a later
      // state of the data under the time of the first.
      if (!branch.history.has(time)) {
        branch.history.set(time, await this.postgres.createDatabase(branch.database));
        return result;
      }
      await sleep(100);
    }
  }

  #run({ database }: LocalNeonBranch, queries: Query[], begin?: string) {
    // The whole list runs on one client, since BEGIN and COMMIT hold only for the connection that
    // sends them.
    return this.postgres.withClient(database, async (client) => {
      const results = [];
      if (begin) await client.query(begin);
      for (const { query: text, params: values } of queries) {
        // As at Neon: one statement a query, and every value as text.
        const types = { getTypeParser: () => String };
        // "array" gives the values in the order of the columns, as #keepCopy expects, and keeps
        // columns of the same name apart. The extended protocol is what makes PostgreSQL reject
        // several statements in one text. NULL does not pass through the type parser and stays
        // null.
        const config = { text, values, types, rowMode: "array", queryMode: "extended" } as const;
        const { fields, rows } = await client.query<unknown[]>(config);
        results.push({ fields, rows });
      }
      // A query that fails throws past this line, and the results gathered before it are not
      // returned.
      if (begin) await client.query("COMMIT");
      return results;
    });
  }
}
