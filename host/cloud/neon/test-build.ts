import type { NeonAuthEmailPasswordConfig } from "#bridge/contracts/neon.ts";
import type { NeonBranch } from "../app-links.ts";
import type { BranchRecord, NeonClient } from "./client.ts";

const time = "2024-01-01T00:00:00.000Z";
const project = {
  id: "test-project-id",
  name: "Test Project",
  region_id: "aws-us-east-2",
  org_id: "test-org-id",
  created_at: time,
};
const emailConfig: NeonAuthEmailPasswordConfig = {
  enabled: true,
  email_verification_method: "otp",
  require_email_verification: false,
  auto_sign_in_after_verification: true,
  send_verification_email_on_sign_up: false,
  send_verification_email_on_sign_in: false,
  disable_sign_up: false,
};

const idOf = (name: string) => `test-${name}-branch-id`;
const nameOf = ({ branchId }: NeonBranch) => branchId.replace(/^test-|-branch-id$/g, "");
const uriOf = (name: string) => `postgresql://test:test@test-${name}.neon.tech/test`;

const branch = (name: string, parentId?: string): BranchRecord => ({
  id: idOf(name),
  project_id: project.id,
  name,
  default: name === "main",
  parent_id: parentId,
  updated_at: time,
});
const created = (name: string, parentId?: string) => ({
  branch: branch(name, parentId),
  connection_uris: [{ connection_uri: uriOf(name) }],
});
const auth = async (of: NeonBranch) => ({
  base_url: `https://test-${nameOf(of)}.neonauth.neon.tech/neondb/auth`,
});
const done = async () => ({});

/** Answers from memory, with fixed ids, and never fails. */
export const testBuildNeonClient: NeonClient = {
  listOrganizations: async () => ({ organizations: [{ id: project.org_id }] }),
  listProjects: async () => ({ projects: [project] }),
  createProject: async (name) => ({ project: { ...project, name }, ...created("main") }),
  getProject: async (id) => ({ project: { ...project, id } }),
  deleteProject: done,
  listBranches: async () => ({
    branches: [
      branch("main"),
      branch("development", idOf("main")),
      branch("preview", idOf("development")),
    ],
  }),
  createBranch: async (name, parent) => created(name, parent.branchId),
  getBranch: async (of) => ({
    branch: { ...branch(nameOf(of)), id: of.branchId, project_id: of.projectId },
  }),
  deleteBranch: done,
  restoreBranch: async (of) => ({ branch: branch(nameOf(of), idOf("preserved")) }),
  listRoles: async () => ({ roles: [{ name: "neondb_owner" }] }),
  listDatabases: async () => ({ databases: [{ name: "neondb" }] }),
  getConnectionUri: async (of) => ({ uri: uriOf(nameOf(of)) }),
  getAuth: auth,
  createAuth: auth,
  getEmailPasswordConfig: async () => emailConfig,
  updateEmailPasswordConfig: async (_branch, change) => ({ ...emailConfig, ...change }),
  listTrustedDomains: async () => ({ domains: [] }),
  addTrustedDomain: done,
};
