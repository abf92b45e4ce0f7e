import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appDetailsSchema } from "./app.ts";
import { appRefSchema } from "./common.ts";
import { projectLists } from "./scopes.ts";

// The records keep GitHub's own field names.
const gitHubRepoSummarySchema = z.object({
  name: z.string(),
  full_name: z.string(),
  private: z.boolean(),
});

const gitHubBranchSummarySchema = z.object({
  name: z.string(),
  commit: z.object({ sha: z.string() }),
});

const gitHubRepoAvailabilitySchema = z.object({
  available: z.boolean(),
  error: z.string().optional(),
});
export type GitHubRepoAvailability = z.infer<typeof gitHubRepoAvailabilitySchema>;

const gitHubCollaboratorSchema = z.object({
  login: z.string(),
  avatar_url: z.string(),
  permissions: z.unknown().optional(),
});
export type GitHubCollaborator = z.infer<typeof gitHubCollaboratorSchema>;

const cloneRepoRequestSchema = z.object({
  url: z.string(),
  appName: z.string().optional(),
  installCommand: z.string().optional(),
  startCommand: z.string().optional(),
});
export type CloneRepoRequest = z.infer<typeof cloneRepoRequestSchema>;

/** What the user can mend, such as a wrong address, is an answer and not a failure. */
const cloneRepoResultSchema = z.union([
  z.object({
    app: appDetailsSchema,
    hasAiRules: z.boolean(),
    /** Folders that are repositories of their own, and empty as yet. */
    submodules: z.array(z.string()),
  }),
  z.object({ error: z.string() }),
]);
export type CloneRepoResult = z.infer<typeof cloneRepoResultSchema>;

const collaboratorOfApp = z.object({ appId: z.number(), username: z.string() });

const commitSchema = z.object({ oid: z.string(), author: z.string(), message: z.string() });

export const githubContracts = {
  listRepos: defineContract({
    channel: "github:list-repos",
    input: z.void(),
    output: z.array(gitHubRepoSummarySchema),
  }),
  getRepoBranches: defineContract({
    channel: "github:get-repo-branches",
    input: z.object({ owner: z.string(), repo: z.string() }),
    output: z.array(gitHubBranchSummarySchema),
  }),
  /** An empty `org` stands for the user's own account. */
  isRepoAvailable: defineContract({
    channel: "github:is-repo-available",
    input: z.object({ org: z.string(), repo: z.string() }),
    output: gitHubRepoAvailabilitySchema,
  }),
  listLocalBranches: defineContract({
    channel: "github:list-local-branches",
    input: appRefSchema,
    output: z.object({ branches: z.array(z.string()), current: z.string().nullable() }),
  }),
  listRemoteBranches: defineContract({
    channel: "github:list-remote-branches",
    input: z.object({ appId: z.number(), remote: z.string().optional() }),
    output: z.array(z.string()),
  }),
  /** The commits that a deletion of the branch would lose, newest first. */
  listCommitsOnlyOn: defineContract({
    channel: "github:list-commits-only-on",
    input: z.object({ appId: z.number(), branch: z.string() }),
    output: z.array(commitSchema),
  }),
  describePush: defineContract({
    channel: "github:describe-push",
    input: appRefSchema,
    output: z.object({
      /** The newest version that would be published; a push names it as `seen`. */
      commit: z.string(),
      /** The files in the versions that GitHub does not have, those with secrets first. */
      files: z.array(
        z.object({
          path: z.string(),
          hasSecrets: z.boolean(),
          /** A document that only earlier versions have. */
          isDeleted: z.boolean(),
        }),
      ),
      /** Other servers that would get the contents of large files. */
      fileServers: z.array(z.string()),
      /** What a forced push would replace. */
      replaced: z.object({
        /** The newest commit on GitHub; empty when the branch is not there. */
        head: z.string(),
        /** Newest first. */
        commits: z.array(commitSchema),
      }),
    }),
  }),
  listCollaborators: defineContract({
    channel: "github:list-collaborators",
    input: appRefSchema,
    output: z.array(gitHubCollaboratorSchema),
  }),
  inviteCollaborator: defineContract({
    channel: "github:invite-collaborator",
    input: collaboratorOfApp,
    output: z.void(),
  }),
  removeCollaborator: defineContract({
    channel: "github:remove-collaborator",
    input: collaboratorOfApp,
    output: z.void(),
  }),
  /** Imports a repository as a new app. */
  cloneRepoFromUrl: defineContract({
    channel: "github:clone-repo-from-url",
    input: cloneRepoRequestSchema,
    output: cloneRepoResultSchema,
    invalidates: () => projectLists,
  }),
};
