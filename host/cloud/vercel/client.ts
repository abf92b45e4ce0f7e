/*
 * Turns method calls into authenticated requests to Vercel's REST API. The token stays in the
 * closure of the client, and each method goes through `send`, which builds the address, parses the
 * answer and turns refusals into errors. Teams and projects are gathered over several pages by
 * `collectPages`. Ids in paths pass through `urlPath`, which encodes them and refuses those that
 * would change the path.
 */
import { z } from "zod";
import { authError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { vercelApiBaseUrl } from "#host/core/service-addresses.ts";
import { fetchWithTimeout } from "../rate-limit.ts";
import { urlPath } from "../url-path.ts";

export interface VercelProject {
  id: string;
  name: string;
  /** The user or team that owns it. */
  accountId?: string;
  framework?: string | null;
  /** The project's newest deployments by environment. */
  targets?: { production?: object | null };
}

export interface VercelTeam {
  id: string;
  name: string | null;
  slug?: string;
}

interface VercelDomain {
  name: string;
  verified?: boolean;
  createdAt?: number;
  /** Set for a domain that only leads to another, or serves no production deployment. */
  redirect?: string | null;
  gitBranch?: string | null;
  customEnvironmentId?: string | null;
}

export interface VercelEnvVar {
  key: string;
  value: string;
  type: "encrypted";
  target: string[];
}

/**
 * A variable as Vercel lists it. The value is left out here; `readEnvVar` fetches it by id.
 */
interface StoredEnvVar {
  id?: string;
  key: string;
  target?: string | string[];
}

export interface VercelProjectRef {
  projectId: string;
  /** Under another team, Vercel does not find the project. */
  teamId?: string;
}

interface DeploymentRecord {
  uid: string;
  url: string;
  state?: string;
  createdAt?: number;
  /** The older name of `createdAt`. */
  created?: number;
  target?: string | null;
  readyState?: string;
}

interface GitHubSource {
  org: string;
  repo: string;
}

interface RequestOptions {
  query?: Record<string, string | undefined>;
  body?: object;
}

/** Where the next page begins; null after the last one. */
type Next = string | number | null | undefined;

/**
 * A text, because query values are set as texts.
 */
const pageSize = "100";

/** The link leads to what helps, as to the installation of Vercel's app on GitHub. */
const refusalSchema = z.object({
  error: z.object({ message: z.string(), link: z.string().optional() }),
});

/**
 * Derived from the factory, so a method added there is part of the type at once.
 */
export type VercelClient = ReturnType<typeof createVercelClient>;

/** The calls of Vercel's REST API. Those without a team go to the token's default scope. */
export function createVercelClient(token: string) {
  // The one place where requests are sent. `action` completes "Failed to …" in errors. `T` is the
  // caller's claim about the answer and is not checked at run time, which is why callers give
  // defaults such as `teams = []`.
  async function send<T>(
    action: string,
    method: string,
    path: string,
    { query = {}, body }: RequestOptions = {},
  ): Promise<T> {
    // Joined as text rather than resolved, so a path within the base address is kept.
    const url = new URL(vercelApiBaseUrl() + path);
    // `set` would write a missing value as the text "undefined". Skipping it leaves out `teamId`
    // for the default scope, and the cursor for a first page.
    for (const [name, value] of Object.entries(query))
      if (value !== undefined) url.searchParams.set(name, value);
    const response = await fetchWithTimeout("Vercel", url.href, {
      method,
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      body: body && JSON.stringify(body),
    });
    // Read as text first: a success may have an empty body, which `JSON.parse` would refuse, and a
    // refusal need not have the expected shape, in which case its whole text becomes the reason.
    const text = await response.text();
    if (response.ok) return JSON.parse(text || "{}") as T;
    // No other fields of a refusal: they may repeat the value of a variable.
    const { message: reason = text, link = "" } =
      refusalSchema.safeParse(parseJson(text)).data?.error ?? {};
    // Without a link the text would end in a space, which `trimEnd` removes.
    const message =
      `Failed to ${action}: ${response.status} ${response.statusText} - ${reason} ${link}`.trimEnd();
    // The token was revoked, or lacks a right.
    if (response.status === 401 || response.status === 403) throw authError(message);
    // A plain error, so callers can tell an outage or a bad request from a token problem by the
    // kind.
    throw new Error(message);
  }

  return {
    getUser: () => send<unknown>("fetch the Vercel user", "GET", "/v2/user"),
    listTeams: () =>
      collectPages(async (until) => {
        const { teams = [], pagination } = await send<{
          teams?: VercelTeam[];
          pagination?: { next: Next };
        }>("fetch teams", "GET", "/v2/teams", { query: { limit: pageSize, until } });
        return { items: teams, next: pagination?.next };
      }),
    // Not an async function: an id that `urlPath` refuses throws at the call itself, before there
    // is a promise.
    getTeam: (teamId: string) =>
      send<{ slug?: string }>("fetch team details", "GET", urlPath`/v2/teams/${teamId}`),

    // The cursor goes out as `from` here and as `until` for teams; both come from
    // `pagination.next`. The optional filter is repeated for every page, so that all pages belong
    // to the same search.
    listProjects: (filter: { teamId?: string; search?: string } = {}) =>
      collectPages(async (from) => {
        const { projects = [], pagination } = await send<{
          projects?: VercelProject[];
          pagination?: { next: Next };
        }>("fetch Vercel projects", "GET", "/v10/projects", {
          query: { ...filter, limit: pageSize, from },
        });
        return { items: projects, next: pagination?.next };
      }),
    createProject: (name: string, { org, repo }: GitHubSource, framework?: string) =>
      send<VercelProject>("create the project", "POST", "/v11/projects", {
        body: { name, framework, gitRepository: { type: "github", repo: `${org}/${repo}` } },
      }),
    listDomains: async ({ projectId, teamId }: VercelProjectRef) => {
      const { domains = [] } = await send<{ domains?: VercelDomain[] }>(
        "list domains",
        "GET",
        urlPath`/v9/projects/${projectId}/domains`,
        { query: { teamId, limit: pageSize } },
      );
      return domains;
    },

    listEnvVars: async ({ projectId, teamId }: VercelProjectRef) => {
      const { envs = [] } = await send<{ envs?: StoredEnvVar[] }>(
        "list variables",
        "GET",
        urlPath`/v10/projects/${projectId}/env`,
        { query: { teamId } },
      );
      return envs;
    },
    // With `upsert`, a variable that exists already is overwritten instead of refused. The
    // `failed` list is handed back as it is, so a fulfilled promise alone does not show that each
    // variable was written.
    upsertEnvVars: ({ projectId, teamId }: VercelProjectRef, variables: VercelEnvVar[]) =>
      send<{ failed?: { error?: { message?: string } }[] }>(
        "write variables",
        "POST",
        urlPath`/v10/projects/${projectId}/env`,
        {
          query: { teamId, upsert: "true" },
          body: variables,
        },
      ),
    /** Returns an empty text for one that Vercel shows to nobody. */
    readEnvVar: async ({ projectId, teamId }: VercelProjectRef, id: string) => {
      const path = urlPath`/v1/projects/${projectId}/env/${id}`;
      const query = { teamId };
      const { value = "" } = await send<{ value?: string }>("read the variable", "GET", path, {
        query,
      });
      return value;
    },
    removeEnvVar: ({ projectId, teamId }: VercelProjectRef, id: string) =>
      send<unknown>("remove the variable", "DELETE", urlPath`/v9/projects/${projectId}/env/${id}`, {
        query: { teamId },
      }),

    // `project` ties the deployment to the existing project by its id. The spread source adds
    // `org`, `repo` and `ref` to the GitHub type, so the code is taken from that ref.
    deployToProduction: (
      { id, name }: VercelProject,
      teamId: string | undefined,
      source: GitHubSource & { ref: string },
    ) =>
      send<{ url?: string }>("create the deployment", "POST", "/v13/deployments", {
        query: { teamId },
        body: { name, project: id, target: "production", gitSource: { type: "github", ...source } },
      }),
    // The project is chosen by query here, not by path, so its id is encoded by `searchParams`
    // instead of `urlPath`.
    listRecentDeployments: ({ projectId, teamId }: VercelProjectRef) =>
      send<{ deployments?: DeploymentRecord[] }>("list deployments", "GET", "/v7/deployments", {
        query: { projectId, teamId, limit: "5" },
      }),
  };
}

/**
 * Calls `fetchPage` with each cursor in turn, first with undefined, and joins the items in the
 * order they arrive. An error on a later page rejects the whole call, so no partial list is
 * returned.
 */
async function collectPages<T>(
  fetchPage: (start: string | undefined) => Promise<{ items: T[]; next: Next }>,
): Promise<T[]> {
  const all: T[] = [];
  let start: string | undefined;
  for (;;) {
    const { items, next } = await fetchPage(start);
    all.push(...items);
    // A cursor equal to the one just used would fetch the same page forever, so it ends the loop
    // too. After a page fetched with "170", a `next` of 170 returns what has been gathered, while
    // 150 leads to another page. The comparison is between texts because Vercel may send numbers.
    if (next === null || next === undefined || String(next) === start) return all;
    start = String(next);
  }
}
