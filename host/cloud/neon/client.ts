/*
 * Speaks to Neon's management API over HTTP. getNeonClient builds a client around a current access
 * token, and the client's methods merely describe a request: its path, its body and the fields
 * expected in the answer. All of them go through send, which adds the token and turns refusals
 * into errors. The token is fixed when the client is made, so callers fetch a client for the work
 * at hand instead of keeping one.
 */
import type { NeonAuthEmailPasswordConfig } from "#bridge/contracts/neon.ts";
import { externalError, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import type { NeonBranch } from "../app-links.ts";
import { signInExpired } from "../oauth-relay.ts";
import { fetchWithTimeout } from "../rate-limit.ts";
import { serviceMessageOf } from "../service-message.ts";
import { urlPath } from "../url-path.ts";
import { getNeonAccessToken } from "./account.ts";
import { NeonApiError } from "./errors.ts";
import { testBuildNeonClient } from "./test-build.ts";

const logger = createLogger("neon_management_client");

interface ProjectRecord {
  id: string;
  name: string;
  region_id: string;
  created_at: string;
  org_id?: string;
}

export interface BranchRecord {
  id: string;
  project_id: string;
  name: string;
  /** The default branch is the production branch. */
  default: boolean;
  /**
   * Missing on a branch that has no parent.
   */
  parent_id?: string;
  updated_at: string;
}

/** What is read of a response is optional, so that callers notice when Neon leaves it out. */
interface CreatedBranch {
  branch?: BranchRecord;
  connection_uris?: { connection_uri: string }[];
}

/**
 * Derived from the factory, so a new call is added there alone. The client for end-to-end builds
 * is returned under this type too and has to keep up with it.
 */
export type NeonClient = ReturnType<typeof createNeonClient>;

/** The calls of Neon's management API. A refusal is thrown as a `NeonApiError`. */
export async function getNeonClient(): Promise<NeonClient> {
  // The token is requested for each new client, and this is where a due refresh happens. Without a
  // sign-in it throws before any request is sent.
  return isEndToEndBuild() ? testBuildNeonClient : createNeonClient(await getNeonAccessToken());
}

/** Projects are listed and created in the user's first organization. */
export async function getNeonOrganizationId(client: NeonClient): Promise<string> {
  try {
    // A missing list is treated like an empty one, and both end in the error below.
    const [first] = (await client.listOrganizations()).organizations ?? [];
    if (!first) throw new Error("No organizations found for this Neon account");
    return first.id;
  } catch (error) {
    logger.error("Error fetching Neon organizations:", error);
    // Studio errors pass unchanged, so the caller still sees their kind. The plain error thrown
    // above for an empty list is wrapped like other failures and becomes the cause.
    if (isVelkrinStudioError(error)) throw error;
    throw externalError("Failed to fetch Neon organizations", error);
  }
}

const project = (projectId: string) => urlPath`/projects/${projectId}`;
const branch = ({ projectId, branchId }: NeonBranch) =>
  urlPath`/projects/${projectId}/branches/${branchId}`;
const authProvider = { auth_provider: "better_auth" };

function createNeonClient(token: string) {
  // The paths start with a slash and are simply appended, so the base must end without one.
  const base = serviceAddress("neonApi") ?? "https://console.neon.tech/api/v2";

  // T is a promise to the compiler only: nothing checks the answer at run time. That is why most
  // fields are declared optional and callers test for them.
  async function send<T>(method: string, path: string, body?: object): Promise<T> {
    const response = await fetchWithTimeout("Neon", base + path, {
      method,
      headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
      body: body && JSON.stringify(body),
    });
    // Has to come before the general check, which would turn a 401 into a NeonApiError and hide
    // that the user must sign in again.
    if (response.status === 401) throw signInExpired("neon");
    if (!response.ok) throw new NeonApiError(response.status, await serviceMessageOf(response));
    // An empty body would make JSON.parse throw, so it is read as {}. A caller then finds its
    // fields undefined, as with any answer that leaves them out.
    return JSON.parse((await response.text()) || "{}") as T;
  }
  // URLSearchParams encodes the values, so names with spaces or an ampersand can be passed as they
  // are.
  const get = <T>(path: string, query?: Record<string, string>) =>
    send<T>("GET", query ? `${path}?${new URLSearchParams(query).toString()}` : path);

  return {
    listOrganizations: () => get<{ organizations?: { id: string }[] }>("/users/me/organizations"),
    listProjects: (organizationId: string, limit: number) =>
      get<{ projects?: ProjectRecord[] }>("/projects", {
        org_id: organizationId,
        limit: String(limit),
      }),
    createProject: (name: string, organizationId: string) =>
      send<CreatedBranch & { project?: ProjectRecord }>("POST", "/projects", {
        project: { name, org_id: organizationId },
      }),
    getProject: (projectId: string) => get<{ project?: ProjectRecord }>(project(projectId)),
    deleteProject: (projectId: string) => send<unknown>("DELETE", project(projectId)),

    listBranches: (projectId: string) =>
      get<{ branches?: BranchRecord[] }>(`${project(projectId)}/branches`),
    // The endpoint is the compute that accepts connections; a branch created without one would
    // hold data that nobody could query.
    createBranch: (name: string, parent: NeonBranch) =>
      send<CreatedBranch>("POST", `${project(parent.projectId)}/branches`, {
        endpoints: [{ type: "read_write" }],
        branch: { name, parent_id: parent.branchId },
      }),
    getBranch: (of: NeonBranch) => get<{ branch?: BranchRecord }>(branch(of)),
    deleteBranch: (of: NeonBranch) => send<unknown>("DELETE", branch(of)),
    // An undefined preserve_under_name is dropped by JSON.stringify, so Neon then receives no such
    // field.
    restoreBranch: (
      of: NeonBranch,
      source: { source_branch_id: string; source_timestamp: string; preserve_under_name?: string },
    ) => send<{ branch?: BranchRecord }>("POST", `${branch(of)}/restore`, source),

    listRoles: (of: NeonBranch) =>
      get<{ roles?: { name: string; protected?: boolean }[] }>(`${branch(of)}/roles`),
    listDatabases: (of: NeonBranch) =>
      get<{ databases?: { name: string }[] }>(`${branch(of)}/databases`),
    // The path names only the project, so the branch goes into the query. An undefined pooled has
    // to be left out, because URLSearchParams would send it as the text "undefined"; false is sent
    // as "false".
    getConnectionUri: (
      of: NeonBranch,
      login: { database: string; role: string; pooled?: boolean },
    ) =>
      get<{ uri: string }>(`${project(of.projectId)}/connection_uri`, {
        branch_id: of.branchId,
        database_name: login.database,
        role_name: login.role,
        ...(login.pooled !== undefined && { pooled: String(login.pooled) }),
      }),

    getAuth: (of: NeonBranch) => get<{ base_url?: string }>(`${branch(of)}/auth`),
    createAuth: (of: NeonBranch) =>
      send<{ base_url?: string }>("POST", `${branch(of)}/auth`, authProvider),
    getEmailPasswordConfig: (of: NeonBranch) =>
      get<NeonAuthEmailPasswordConfig>(`${branch(of)}/auth/email_and_password`),
    // Sends only the fields in the change, as a PATCH, so the other settings of the branch stay as
    // they are.
    updateEmailPasswordConfig: (of: NeonBranch, change: Partial<NeonAuthEmailPasswordConfig>) =>
      send<NeonAuthEmailPasswordConfig>("PATCH", `${branch(of)}/auth/email_and_password`, change),
    listTrustedDomains: (of: NeonBranch) =>
      get<{ domains?: { domain: string }[] }>(`${branch(of)}/auth/domains`),
    addTrustedDomain: (of: NeonBranch, domain: string) =>
      send<unknown>("POST", `${branch(of)}/auth/domains`, { domain, ...authProvider }),
  };
}
