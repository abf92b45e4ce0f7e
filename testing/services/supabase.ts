import { DatabaseError } from "pg";
import { TestPostgres } from "../postgres.ts";
import { hasValidToken } from "./oauth-relay.ts";
import { dispatch, found, Refusal, type Routes } from "./routes.ts";
import type { LocalService } from "./server.ts";

export interface LocalSupabaseProject {
  id: string;
  name: string;
  /** In `postgres`. */
  database: string;
  /** A branch is a project with a parent. */
  parent?: string;
  keys: { name: string; type: string; api_key: string }[];
  /** What the project serves: by slug, the files that were uploaded. */
  functions: Map<string, Record<string, string>>;
  /** By id, the e-mail addresses. */
  users: Map<string, string>;
  /** The times are in microseconds. */
  logs: { timestamp: number; event_message: string; metadata: { level: string }[] }[];
}

interface Bundle {
  slug: string;
  files: Record<string, string>;
}

const organization = { id: "org-id", slug: "acme", name: "Acme" };
const secretKey = "sb_secret_local";

/** Supabase's Management API and each project's user administration, on a real PostgreSQL. */
export class SupabaseService implements LocalService {
  readonly path = "/supabase";
  readonly organizationSlug = organization.slug;
  readonly postgres = new TestPostgres();
  readonly projects = new Map<string, LocalSupabaseProject>();

  env(url: string) {
    return { MORVINT_SUPABASE_API_URL: url, MORVINT_SUPABASE_PROJECT_URL: `${url}/project/{ref}` };
  }

  start = () => this.postgres.start();
  stop = () => this.postgres.stop();

  async addProject(name: string, parent?: string): Promise<LocalSupabaseProject> {
    const database = await this.postgres.createDatabase();
    const keys = [
      { name: "anon", type: "legacy", api_key: "legacy-anon-key" },
      { name: "default", type: "publishable", api_key: "sb_publishable_local" },
      { name: "default", type: "secret", api_key: secretKey },
    ];
    const id = `ref-${database}`;
    const contents = { functions: new Map(), users: new Map(), logs: [] };
    const project = { id, name, database, parent, keys, ...contents };
    this.projects.set(id, project);
    return project;
  }

  query({ database }: LocalSupabaseProject, sql: string) {
    return this.postgres.query(database, sql);
  }

  respond(request: Request, path: string): Promise<Response> | Response {
    const isAllowed = path.startsWith("/project/")
      ? request.headers.get("apikey") === secretKey
      : hasValidToken(request);
    if (!isAllowed) return Response.json({ message: "Unauthorized" }, { status: 401 });
    return dispatch(this.#routes, `${request.method} ${path}`, request);
  }

  readonly #routes: Routes<Request> = {
    "GET /v1/organizations": () => [organization],
    "GET /v1/organizations/*": () => organization,
    "GET /v1/organizations/*/members": () => [{ role_name: "Owner", email: "ann@example.com" }],
    "GET /v1/projects": () =>
      [...this.projects.values()]
        .filter(({ parent }) => !parent)
        .map(({ id, name }) => ({ id, name, region: "eu-west-1", organization_slug: "acme" })),
    "GET /v1/projects/*/branches": (_, ref) =>
      [...this.projects.values()]
        .filter(({ id, parent }) => (parent ?? id) === ref)
        .map(({ id, name, parent }) => ({
          id: `branch-${id}`,
          name: parent ? name : "main",
          is_default: !parent,
          project_ref: id,
          parent_project_ref: ref,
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
      const rows = await this.query(this.#project(ref), query).catch((error: unknown) => {
        throw error instanceof DatabaseError ? new Refusal(400, error.message) : error;
      });
      return Response.json(rows, { status: 201 });
    },
    "GET /v1/projects/*/analytics/endpoints/logs.all": (request, ref) => {
      const sql = new URL(request.url).searchParams.get("sql") ?? "";
      const after = Number(/TIMESTAMP_MICROS\((\d+)\)/.exec(sql)?.[1] ?? 0);
      return { result: this.#project(ref).logs.filter(({ timestamp }) => timestamp > after) };
    },

    "GET /v1/projects/*/functions": (_, ref) =>
      [...this.#project(ref).functions.keys()].map((slug) => ({ slug })),
    "POST /v1/projects/*/functions/deploy": async (request, ref) => {
      const query = new URL(request.url).searchParams;
      const bundle: Bundle = { slug: query.get("slug") ?? "", files: {} };
      for (const file of (await request.formData()).getAll("file"))
        if (file instanceof File) bundle.files[file.name] = await file.text();
      if (Object.values(bundle.files).includes("broken"))
        throw new Refusal(400, "Failed to bundle");
      if (!query.has("bundleOnly")) this.#project(ref).functions.set(bundle.slug, bundle.files);
      return Response.json(bundle, { status: 201 });
    },
    "PUT /v1/projects/*/functions": async (request, ref) => {
      for (const { slug, files } of (await request.json()) as Bundle[])
        this.#project(ref).functions.set(slug, files);
    },
    "DELETE /v1/projects/*/functions/*": (_, ref, slug) => {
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

  #project(ref: string): LocalSupabaseProject {
    return found(this.projects.get(ref));
  }
}
