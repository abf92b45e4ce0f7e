import { z } from "zod";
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
  targets?: { production?: { url?: string } };
}

export interface VercelEnvVar {
  key: string;
  value: string;
  type: "encrypted";
  target: string[];
}

export interface VercelProjectRef {
  projectId: string;
  teamId: string;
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
  query?: Record<string, string>;
  body?: object;
}

const refusalSchema = z.object({ error: z.object({ message: z.string() }) });

export type VercelClient = ReturnType<typeof createVercelClient>;

/** The calls of Vercel's REST API. Those without a team go to the token's default scope. */
export function createVercelClient(token: string) {
  async function send<T>(
    action: string,
    method: string,
    path: string,
    { query = {}, body }: RequestOptions = {},
  ): Promise<T> {
    const url = new URL(vercelApiBaseUrl() + path);
    url.search = new URLSearchParams(query).toString();
    const response = await fetchWithTimeout(url.href, {
      method,
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      body: body && JSON.stringify(body),
    });
    const text = await response.text();
    if (response.ok) return JSON.parse(text || "{}") as T;
    // Only the message: the other fields of a refusal may repeat the value of a variable.
    const reason = refusalSchema.safeParse(parseJson(text)).data?.error.message ?? text;
    throw new Error(`Failed to ${action}: ${response.status} ${response.statusText} - ${reason}`);
  }

  return {
    getUser: () => send<unknown>("fetch the Vercel user", "GET", "/v2/user"),
    getFirstTeam: async () => {
      const { teams } = await send<{ teams?: { id: string }[] }>(
        "fetch teams",
        "GET",
        "/v2/teams",
        { query: { limit: "1" } },
      );
      return teams?.[0];
    },
    getTeam: (teamId: string) =>
      send<{ slug?: string }>("fetch team details", "GET", urlPath`/v2/teams/${teamId}`),

    listProjects: async (search?: string) => {
      const { projects = [] } = await send<{ projects?: VercelProject[] }>(
        "fetch Vercel projects",
        "GET",
        "/v9/projects",
        { query: search ? { search } : {} },
      );
      return projects;
    },
    createProject: (name: string, { org, repo }: GitHubSource, framework?: string) =>
      send<VercelProject>("create the project", "POST", "/v11/projects", {
        body: { name, framework, gitRepository: { type: "github", repo: `${org}/${repo}` } },
      }),
    listDomains: async (projectId: string) => {
      const { domains = [] } = await send<{ domains?: { name?: string }[] }>(
        "list domains",
        "GET",
        urlPath`/v9/projects/${projectId}/domains`,
      );
      return domains.flatMap(({ name }) => name || []);
    },

    listEnvVars: async ({ projectId, teamId }: VercelProjectRef) => {
      const { envs = [] } = await send<{ envs?: { id?: string; key: string }[] }>(
        "list variables",
        "GET",
        urlPath`/v10/projects/${projectId}/env`,
        { query: { teamId } },
      );
      return envs;
    },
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
    removeEnvVar: ({ projectId, teamId }: VercelProjectRef, id: string) =>
      send<unknown>("remove the variable", "DELETE", urlPath`/v9/projects/${projectId}/env/${id}`, {
        query: { teamId },
      }),

    deployToProduction: ({ id, name }: VercelProject, source: GitHubSource & { ref: string }) =>
      send<{ url?: string }>("create the deployment", "POST", "/v13/deployments", {
        body: { name, project: id, target: "production", gitSource: { type: "github", ...source } },
      }),
    listRecentDeployments: (projectId: string) =>
      send<{ deployments?: DeploymentRecord[] }>("list deployments", "GET", "/v6/deployments", {
        query: { projectId, limit: "5" },
      }),
  };
}
