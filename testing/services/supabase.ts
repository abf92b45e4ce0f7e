/*
 * Plays the parts of Supabase that the host calls: projects, branches, keys, SQL, logs, edge
 * functions and users. A request is first checked for its credentials, then matched to a route,
 * which reads or changes the project kept in memory. SQL runs in the project's own database on a
 * real PostgreSQL, and log queries run there too, over rows passed along with the query. Routes
 * refuse by throwing, and the dispatcher turns that into a response. Tests can reach the same
 * state directly through `projects`.
 */
import type {
  Branch,
  EdgeFunction,
  Organization,
  Project,
} from "@supabase/mcp-server-supabase/platform";
import { DatabaseError } from "pg";
import { TestPostgres } from "../postgres.ts";
import { hasValidToken } from "./oauth-relay.ts";
import { dispatch, found, Refusal, type Routes } from "./routes.ts";
import type { LocalService } from "./server.ts";

type Files = Record<string, string>;

/**
 * The names must match the columns that `#queryLogs` declares, since PostgreSQL fills those from
 * the JSON by name.
 */
interface LogRow {
  id: string;
  source: string;
  timestamp: string;
  event_message: string;
  log_attributes: Record<string, string>;
}

const now = new Date().toISOString();
const longestRangeMs = 24 * 60 * 60_000;

export class LocalSupabaseProject {
  readonly id: string;
  readonly name: string;
  /** In `postgres`. */
  readonly database: string;
  /** A branch is a project with a parent. */
  readonly parent: string | undefined;
  /**
   * Two keys are named "default", so the type has to tell them apart.
   */
  keys = [
    { name: "anon", type: "legacy", api_key: "legacy-anon-key" },
    { name: "default", type: "publishable", api_key: "sb_publishable_local" },
    { name: "default", type: "secret", api_key: secretKey },
  ];
  /** What the project serves: by slug, the files that were uploaded. */
  readonly functions = new Map<string, Files>();
  /** By the hash of a bundle, its files. */
  readonly bundles = new Map<string, Files>();
  /** By id, the e-mail addresses. */
  readonly users = new Map<string, string>();
  /**
   * In the order of the calls to `log`, two rows for each.
   */
  readonly logs: LogRow[] = [];

  constructor(id: string, name: string, database: string, parent?: string) {
    this.id = id;
    this.name = name;
    this.database = database;
    this.parent = parent;
  }

  /** What an edge function writes to its console. */
  log(event_message: string, { level = "info", time = Date.now() } = {}): void {
    // UTC with six decimals and no zone: a time of 10:20:30.123 is stored as "10:20:30.123000"
    // after the date and a space. The fixed width makes the order of the texts the order in time.
    const timestamp = `${new Date(time).toISOString().replace("T", " ").slice(0, -1)}000`;
    const id = crypto.randomUUID();
    const row = { id, source: "function_logs", timestamp, event_message };
    // The request that caused the output, as a second row with the same id and time. A query has
    // to choose by `source` or it gets both; the level is on the console row alone.
    const request = { ...row, source: "function_edge_logs", event_message: "POST | 200" };
    this.logs.push({ ...row, log_attributes: { level } }, { ...request, log_attributes: {} });
  }
}

const organization = { id: "org-id", slug: "acme", name: "Acme" };
const secretKey = "sb_secret_local";

/** What Supabase takes back to activate a bundle. It refuses the other members of its own record. */
const bulkMembers = new Set<string>([
  "id",
  "slug",
  "name",
  "status",
  "version",
  "created_at",
  "verify_jwt",
  "import_map",
  "import_map_path",
  "entrypoint_path",
  "ezbr_sha256",
] satisfies (keyof EdgeFunction | "ezbr_sha256")[]);

/**
 * The hash is what a later bulk update names to activate the bundle.
 */
type DeployedFunction = EdgeFunction & { ezbr_sha256: string };

/** Supabase's Management API and each project's user administration, on a real PostgreSQL. */
export class SupabaseService implements LocalService {
  readonly path = "/supabase";
  readonly organizationSlug = organization.slug;
  readonly postgres = new TestPostgres();
  readonly projects = new Map<string, LocalSupabaseProject>();

  env(url: string) {
    // `{ref}` is sent literally, for the host to replace with a project's id. The "/project/"
    // before it is how `respond` recognizes user administration.
    return { MORVINT_SUPABASE_API_URL: url, MORVINT_SUPABASE_PROJECT_URL: `${url}/project/{ref}` };
  }

  start = () => this.postgres.start();
  stop = () => this.postgres.stop();

  /**
   * A branch is made in the same way with its parent's id, and gets a database of its own. Nothing
   * is copied from the parent.
   */
  async addProject(name: string, parent?: string): Promise<LocalSupabaseProject> {
    const database = await this.postgres.createDatabase();
    // 20 letters, as Supabase makes them.
    const number = this.projects.size.toString(26);
    // The count of projects in base 26, one letter per digit: the first project gets twenty times
    // "a", and with 27 projects present the id ends in "bb". Nothing is awaited between reading
    // the count and storing the project, so simultaneous calls get different ids, as long as no
    // project is removed from the map.
    const id = Array.from(number.padStart(20, "0"), letterOf).join("");
    const project = new LocalSupabaseProject(id, name, database, parent);
    this.projects.set(project.id, project);
    return project;
  }

  query({ database }: LocalSupabaseProject, sql: string) {
    return this.postgres.query(database, sql);
  }

  /**
   * User administration takes the project's secret key in `apikey`; the Management API takes an
   * access token. The check comes before the routing, so an unknown path without credentials gives
   * 401 and not 404.
   */
  respond(request: Request, path: string): Promise<Response> | Response {
    const isAllowed = path.startsWith("/project/")
      ? request.headers.get("apikey") === secretKey
      : hasValidToken(request);
    if (!isAllowed) return Response.json({ message: "Unauthorized" }, { status: 401 });
    return dispatch(this.#routes, `${request.method} ${path}`, request);
  }

  /**
   * A pattern must match the whole line, so "functions" does not catch "functions/deploy". The
   * query is not part of the line; routes read it from the request's URL. A route that returns
   * nothing answers `{}`, and one that needs a status of 201 builds its own response. The branches
   * of a project include the project itself, as the default branch "main".
   */
  readonly #routes: Routes<Request> = {
    "GET /v1/organizations": () => [organization],
    "GET /v1/organizations/*": () =>
      ({
        id: organization.id,
        name: organization.name,
        opt_in_tags: [],
        allowed_release_channels: [],
      }) satisfies Organization,
    "GET /v1/organizations/*/members": () => [{ role_name: "Owner", email: "ann@example.com" }],
    "GET /v1/projects": () =>
      [...this.projects.values()]
        .filter(({ parent }) => !parent)
        .map(({ id, name }): Project => ({
          id,
          ref: id,
          name,
          region: "eu-west-1",
          organization_id: organization.id,
          organization_slug: organization.slug,
          status: "ACTIVE_HEALTHY",
          created_at: now,
        })),
    "GET /v1/projects/*/branches": (_, ref) =>
      [...this.projects.values()]
        .filter(({ id, parent }) => (parent ?? id) === ref)
        .map(({ id, name, parent }): Branch => ({
          id: `branch-${id}`,
          name: parent ? name : "main",
          is_default: !parent,
          project_ref: id,
          parent_project_ref: ref,
          persistent: !parent,
          status: "FUNCTIONS_DEPLOYED",
          created_at: now,
          updated_at: now,
        })),
    "GET /v1/projects/*/api-keys": (request, ref) =>
      this.#project(ref).keys.map((key) =>
        key.type === "secret" && !request.url.endsWith("reveal=true")
          ? { ...key, api_key: "sb_secret_···" }
          : key,
      ),
    "GET /v1/projects/*/secrets": () => [{ name: "MAIL_KEY", value: "mail-secret" }],
    "POST /v1/projects/*/database/query": async (request, ref) => {
      const { query } = (await request.json()) as { query: string };
      // SQL that PostgreSQL rejects becomes a 400 with its message.
      const rows = await this.query(this.#project(ref), query).catch(refuseSql);
      return Response.json(rows, { status: 201 });
    },

    "GET /v1/projects/*/analytics/endpoints/logs.all": () => {
      throw new Refusal(410, "This endpoint has been removed. Use analytics/endpoints/logs.");
    },
    "GET /v1/projects/*/analytics/endpoints/logs": async (request, ref) => {
      const query = new URL(request.url).searchParams;
      // A missing or unreadable time parses to NaN and falls back: the end to now, the start to 24
      // hours before the end.
      const end = Date.parse(query.get("iso_timestamp_end") ?? "") || Date.now();
      const start = Date.parse(query.get("iso_timestamp_start") ?? "") || end - longestRangeMs;
      // Exactly 24 hours pass. A start 25 hours ago without an end is refused, as the end is then
      // now.
      if (end - start > longestRangeMs) throw new Refusal(400, "The range exceeds 24 hours");
      return { result: await this.#queryLogs(this.#project(ref), query.get("sql") ?? "", start) };
    },

    "POST /v1/projects/*/functions/deploy": async (request, ref) => {
      const project = this.#project(ref);
      const query = new URL(request.url).searchParams;
      const slug = query.get("slug") ?? "";
      // A letter, then letters, digits, "_" or "-": "send-mail" passes, while "1st" or a missing
      // slug is refused.
      if (!/^[A-Za-z][\w-]*$/.test(slug)) throw new Refusal(400, "slug: Invalid string");
      const files: Files = {};
      const form = await request.formData();
      // Files are kept by name, so of two with the same name the later one stays.
      for (const file of form.getAll("file"))
        if (file instanceof File) files[file.name] = await file.text();
      // A text, or a file from Supabase's own client.
      const metadata = await new Response(form.get("metadata")).json();
      const { import_map_path, verify_jwt } = metadata as DeployedFunction;
      // An import map is optional, but one that is named must be among the uploaded files.
      const lacksMap = import_map_path && !(import_map_path in files);
      // A test makes bundling fail by uploading a file that holds just the word "broken". The
      // refusal comes before anything is stored, so what the project serves stays as it was.
      if (lacksMap || Object.values(files).some((text) => text.trim() === "broken"))
        throw new Refusal(400, "Failed to bundle");
      // The hash is random and not taken from the files, so uploading the same files twice gives
      // two bundles.
      const bundle: DeployedFunction = {
        id: `function-${slug}`,
        slug,
        name: slug,
        status: "ACTIVE",
        version: 1,
        created_at: Date.now(),
        updated_at: Date.now(),
        verify_jwt,
        import_map_path,
        ezbr_sha256: crypto.randomUUID(),
      };
      project.bundles.set(bundle.ezbr_sha256, files);
      // The presence of `bundleOnly` counts, whatever its value. Such a bundle is kept but not
      // served until a PUT names its hash.
      if (!query.has("bundleOnly")) project.functions.set(slug, files);
      return Response.json(bundle, { status: 201 });
    },
    "GET /v1/projects/*/functions": (_, ref) =>
      [...this.#project(ref).functions.keys()].map((slug) => ({ slug })),
    "PUT /v1/projects/*/functions": async (request, ref) => {
      const project = this.#project(ref);
      const functions = (await request.json()) as DeployedFunction[];
      // A record from the deploy route cannot be sent back whole: its `updated_at` is not among
      // the accepted members and gives a 400.
      const unknown = functions.flatMap(Object.keys).find((member) => !bulkMembers.has(member));
      if (unknown) throw new Refusal(400, `Unrecognized key: "${unknown}"`);
      // An unknown hash gives 404. Functions that the list does not mention stay as they are.
      for (const { slug, ezbr_sha256 } of functions)
        project.functions.set(slug, found(project.bundles.get(ezbr_sha256)));
      return { functions };
    },
    "DELETE /v1/projects/*/functions/*": (_, ref, slug) => {
      // `delete` returns false for a slug that was not there, which saves a separate lookup.
      if (!this.#project(ref).functions.delete(slug)) throw new Refusal(404, "Function not found");
    },

    "POST /project/*/auth/v1/admin/users": async (request, ref) => {
      const id = crypto.randomUUID();
      this.#project(ref).users.set(id, ((await request.json()) as { email: string }).email);
      return { id };
    },
    "DELETE /project/*/auth/v1/admin/users/*": (_, ref, id) => {
      if (!this.#project(ref).users.delete(id)) throw new Refusal(404, "User not found");
    },
  };

  /**
   * An unknown ref ends the route with a 404, so callers need no check of their own.
   */
  #project(ref: string): LocalSupabaseProject {
    return found(this.projects.get(ref));
  }

  /** Supabase asks ClickHouse, which reads such simple SQL as PostgreSQL does. */
  #queryLogs(project: LocalSupabaseProject, sql: string, start: number): Promise<unknown[]> {
    // The stored text has no zone; without the added "Z" it would be read as local time.
    const rows = JSON.stringify(
      project.logs.filter((row) => Date.parse(`${row.timestamp}Z`) >= start),
    );
    // Log rows have no `severity_text`, so that column is null. `timestamp` stays text and
    // compares as text.
    const columns =
      "id uuid, source text, timestamp text, event_message text, severity_text text, log_attributes jsonb";
    // The rows become a table named `logs` in front of the caller's SQL, which therefore has to be
    // a statement that can follow a `with` clause. Doubling the single quotes keeps a message such
    // as "it's" inside the literal.
    const logs = `with logs as (select * from jsonb_to_recordset('${rows.replaceAll("'", "''")}') as rows(${columns}))`;
    return this.query(project, `${logs} ${sql}`).catch(refuseSql);
  }
}

/**
 * "0" gives "a", and "p", which is 25 in base 26, gives "z".
 */
const letterOf = (digit: string) => String.fromCodePoint(97 + Number.parseInt(digit, 26));

/**
 * Errors that do not come from the database itself, such as a lost connection, pass on unchanged
 * and end as a 500 in the server. The return type `never` lets `catch` keep the type of the rows.
 */
function refuseSql(error: unknown): never {
  throw error instanceof DatabaseError ? new Refusal(400, error.message) : error;
}
