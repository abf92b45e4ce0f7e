/*
 * Asks Supabase's management API for organizations, projects and branches, and reshapes the
 * answers for the rest of the program. Lists that span the connected organizations ask them all in
 * parallel and deal with failures one by one, so that an organization in trouble does not hide the
 * others. The lookup of a project's name reuses the same project request and turns a failure into
 * null. Only the listing by token takes its credentials from the caller; the other requests name
 * an organization, or null.
 */
import type {
  SupabaseBranch,
  SupabaseOrganization,
  SupabaseProject as ListedProject,
} from "#bridge/contracts/supabase.ts";
import { errorMessage, preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import type { SupabaseProject } from "../app-links.ts";
import { statusOf, wait } from "../rate-limit.ts";
import { urlPath } from "../url-path.ts";
import { findSupabaseTokens, listConnectedOrganizations } from "./account.ts";
import { requestSupabase, requestSupabaseWithToken } from "./client.ts";

const logger = createLogger("supabase_management_client");

/** A token that has just been issued may not be known to the API yet. */
const newTokenDelaysMs = [250, 500, 1000, 2000];

interface ProjectRecord {
  id: string;
  name: string;
  region: string;
  organization_slug?: string;
  organization_id?: string;
}

interface BranchRecord {
  id: string;
  name: string;
  is_default: boolean;
  project_ref: string;
  parent_project_ref?: string;
}

/**
 * Tries up to five times, with 3750 ms of waiting in all, as long as the answer is 401. Any other
 * error ends the attempts at once.
 */
export async function listSupabaseOrganizationsForToken(
  token: string,
): Promise<{ slug: string }[]> {
  const request = { action: "fetch organizations", path: "/v1/organizations" };
  for (const delay of newTokenDelaysMs) {
    try {
      return await requestSupabaseWithToken(token, request);
    } catch (error) {
      if (statusOf(error) !== 401) throw error;
      logger.warn(`Supabase organizations request was unauthorized; retrying in ${delay}ms`);
      await wait(delay);
    }
  }
  // The last attempt stands outside the loop, so its error reaches the caller, a 401 included.
  return requestSupabaseWithToken(token, request);
}

/** An organization that cannot be asked is listed by its slug, with the reason. */
export function listSupabaseOrganizations(): Promise<SupabaseOrganization[]> {
  return Promise.all(listConnectedOrganizations().map(describeOrganization));
}

async function describeOrganization(organizationSlug: string): Promise<SupabaseOrganization> {
  try {
    const path = urlPath`/v1/organizations/${organizationSlug}`;
    // Both answers are needed: if either request fails, the entry carries only the slug and the
    // problem, even when the name did arrive.
    const [{ name }, members] = await Promise.all([
      requestSupabase<{ name: string }>(organizationSlug, {
        action: "fetch organization details",
        path,
      }),
      requestSupabase<{ role_name: string; primary_email?: string; email?: string }[]>(
        organizationSlug,
        { action: "fetch organization members", path: `${path}/members` },
      ),
    ]);
    const owner = members.find((member) => member.role_name === "Owner");
    // `||` also passes over an empty primary address. Without an owner among the members, the
    // address stays undefined.
    return { organizationSlug, name, ownerEmail: owner?.primary_email || owner?.email };
  } catch (error) {
    logger.error(`Failed to fetch details for organization ${organizationSlug}:`, error);
    return { organizationSlug, problem: errorMessage(error) };
  }
}

const listProjects = (slug: string | null) =>
  requestSupabase<ProjectRecord[]>(slug, { action: "get projects", path: "/v1/projects" });

/** An organization that cannot be asked adds nothing, unless that holds for all of them. */
export async function listAllSupabaseProjects(): Promise<ListedProject[]> {
  const lists = listConnectedOrganizations().map(async (slug) => {
    const projects = await listProjects(slug);
    return projects.map(({ id, name, region, organization_slug, organization_id }) => ({
      id,
      name,
      region,
      organizationSlug: organization_slug || organization_id || slug,
    }));
  });
  // Waits for every organization, so each failure is logged before it is decided whether to throw.
  const outcomes = await Promise.allSettled(lists);
  const failures = outcomes.filter((outcome) => outcome.status === "rejected");
  for (const { reason } of failures) logger.error("Failed to fetch Supabase projects:", reason);
  // With no organization connected both counts are 0, and the test of `failures[0]` makes the
  // result an empty list. With two connected and one failing, the counts are 1 and 2, and the
  // other's projects are returned.
  if (failures[0] && failures.length === outcomes.length) throw failures[0].reason;
  return outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? outcome.value : []));
}

/** The name of the app's project, or of its parent for a branch. Null when it cannot be asked. */
export async function getSupabaseProjectName(app: AppRecord): Promise<string | null> {
  const projectId = app.supabaseParentProjectId ?? app.supabaseProjectId;
  // Tries the app's own organization first, then null, and takes the first that has an access
  // token. Null is a valid find, so only undefined means that there is none. An app without a
  // project matches neither, and no request is made.
  const slug = [app.supabaseOrganizationSlug, null].find(
    (one) => projectId && findSupabaseTokens(one)?.accessToken,
  );
  if (slug === undefined) return null;
  try {
    const project = (await listProjects(slug)).find(({ id }) => id === projectId);
    // The request succeeded here, so a project that is not in the list gets a visible placeholder,
    // not the null that stands for a failed request.
    return project?.name ?? `<project not found for: ${projectId}>`;
  } catch (error) {
    logger.warn(
      `Failed to load Supabase project name for app ${app.id}; returning the app without it.`,
      error,
    );
    return null;
  }
}

export async function listSupabaseBranches(project: SupabaseProject): Promise<SupabaseBranch[]> {
  const branches = await requestSupabase<BranchRecord[]>(project.organizationSlug, {
    action: "list branches",
    path: urlPath`/v1/projects/${project.supabaseProjectId}/branches`,
  }).catch((error: unknown) => {
    // The project has branching switched off.
    if (statusOf(error) === 422) return [];
    // Only 403 is turned into the message about paid customers. Every other status but 422 goes on
    // to the caller unchanged.
    if (statusOf(error) !== 403) throw error;
    throw preconditionError("Branches are only supported for Supabase paid customers");
  });
  return branches.map((branch) => ({
    id: branch.id,
    name: branch.name,
    isDefault: branch.is_default,
    projectRef: branch.project_ref,
    parentProjectRef: branch.parent_project_ref ?? null,
  }));
}
