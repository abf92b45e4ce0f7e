import type { Deployments } from "@vercel/sdk/sdk/deployments.js";
import type { Projects } from "@vercel/sdk/sdk/projects.js";
import type { Teams } from "@vercel/sdk/sdk/teams.js";
import { createEmulator, type Emulator } from "emulate";
import { forward, type LocalService } from "./server.ts";

export const vercelToken = "vercel-secret-token";

type Api = Deployments & Projects & Teams;
type Call = {
  [Name in keyof Api]: Api[Name] extends (request: infer Request, ...rest: never) => unknown
    ? Request
    : never;
};

/** What a call may have in its query, by the types of Vercel's own client. */
const query = <Name extends keyof Call>(_name: Name, ...allowed: (keyof Call[Name])[]) =>
  allowed as string[];

/** Vercel's present endpoints. It knows no others, and refuses what else a query holds. */
const endpoints: [RegExp, string[]][] = [
  [/^GET \/v2\/user$/, []],
  [/^GET \/v2\/teams$/, query("getTeams", "limit", "until")],
  [/^GET \/v2\/teams\/[^/]+$/, []],
  [/^GET \/v10\/projects$/, query("getProjects", "from", "limit", "search", "teamId")],
  [/^POST \/v11\/projects$/, query("createProject", "teamId")],
  [/^GET \/v9\/projects\/[^/]+\/domains$/, query("getProjectDomains", "limit", "teamId")],
  [/^GET \/v10\/projects\/[^/]+\/env$/, query("filterProjectEnvs", "teamId")],
  [/^POST \/v10\/projects\/[^/]+\/env$/, query("createProjectEnv", "teamId", "upsert")],
  [/^GET \/v1\/projects\/[^/]+\/env\/[^/]+$/, query("getProjectEnv", "teamId")],
  [/^DELETE \/v9\/projects\/[^/]+\/env\/[^/]+$/, query("removeProjectEnv", "teamId")],
  [/^POST \/v13\/deployments$/, query("createDeployment", "teamId")],
  [/^GET \/v7\/deployments$/, query("getDeployments", "limit", "projectId", "teamId")],
];

/**
 * Vercel, played by an emulator that others wrote. Added here are what it lacks: the check of the
 * token and of queries, the token's default team, a new project's domain, the pages of projects, and
 * the form in which Vercel sends a team.
 */
export class VercelService implements LocalService {
  readonly path = "/vercel/api";
  /** Not the first team that Vercel lists. Without an id it is the user's own account. */
  defaultTeam = { id: "", slug: "" };
  otherTeam = { id: "", slug: "" };
  /** Vercel may send shorter pages than were asked for. */
  largestPage = 100;
  #emulator!: Emulator;

  async start(): Promise<void> {
    const seed = {
      tokens: { [vercelToken]: { login: "ann" } },
      vercel: { users: [{ username: "ann" }], teams: [{ slug: "studio" }, { slug: "agency" }] },
    };
    this.#emulator = await createEmulator({ service: "vercel", port: 0, seed });
    const { teams } = await this.call<{ teams: { id: string; slug: string }[] }>("/v2/teams");
    this.otherTeam = teams.at(0) ?? this.otherTeam;
    this.defaultTeam = teams.at(-1) ?? this.defaultTeam;
  }

  stop = () => this.#emulator.close();

  env(url: string) {
    return { MORVINT_VERCEL_API_URL: url };
  }

  async respond(request: Request, path: string): Promise<Response> {
    if (request.headers.get("authorization") !== `Bearer ${vercelToken}`)
      return refuse(403, "forbidden", "Not authorized");
    const endpoint = endpoints.find(([pattern]) => pattern.test(`${request.method} ${path}`));
    if (!endpoint) return refuse(404, "not_found", "The page could not be found");
    const url = new URL(request.url);
    const unknown = [...url.searchParams.keys()].find((name) => !endpoint[1].includes(name));
    if (unknown)
      return refuse(400, "bad_request", `should NOT have additional property ${unknown}`);

    const { from, limit } = Object.fromEntries(url.searchParams);
    const { id: defaultId } = this.defaultTeam;
    if (defaultId && endpoint[1].includes("teamId") && !url.searchParams.has("teamId"))
      url.searchParams.set("teamId", defaultId);
    if (path === "/v10/projects") url.searchParams.set("limit", "100");
    // The emulator has the endpoint of a single variable elsewhere, and decrypts only when asked.
    const place = path.replace(/^\/v1\//, "/v10/");
    if (place !== path) url.searchParams.set("decrypt", "true");
    const response = await forward(new Request(url, request), this.#emulator.url + place);
    if (!response.ok) return response;

    if (path === "/v10/projects") {
      const { projects } = (await response.json()) as { projects: unknown[] };
      const start = Number(from ?? 0);
      const end = start + Math.min(Number(limit ?? 20), this.largestPage);
      const next = end < projects.length ? String(end) : null;
      return Response.json({ projects: projects.slice(start, end), pagination: { next } });
    }
    if (path.startsWith("/v2/teams/"))
      return Response.json(((await response.json()) as { team: unknown }).team);
    if (path === "/v11/projects") {
      const { id, name } = (await response.clone().json()) as { id: string; name: string };
      await this.call(`/v10/projects/${id}/domains`, { name: `${name}.vercel.app` });
    }
    return response;
  }

  /** A request of the user's own: a GET, or with a body a POST. */
  async call<T>(path: string, body?: object, team = this.defaultTeam): Promise<T> {
    const url = new URL(this.#emulator.url + path);
    if (team.id) url.searchParams.set("teamId", team.id);
    const response = await fetch(url, {
      headers: { authorization: `Bearer ${vercelToken}`, "content-type": "application/json" },
      ...(body && { method: "POST", body: JSON.stringify(body) }),
    });
    return (await response.json()) as T;
  }
}

const refuse = (status: number, code: string, message: string) =>
  Response.json({ error: { code, message } }, { status });
