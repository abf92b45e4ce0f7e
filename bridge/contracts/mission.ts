import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { taskRunStatusSchema } from "./task.ts";

// Times of a mission are ISO 8601 texts, as its ledger holds them.
const time = z.string();
const textOrNull = z.string().nullable();
const texts = z.array(z.string());

/** Names a mission and its folder; the pattern keeps it from leaving the missions folder. */
export const missionSlugSchema = z.string().regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/);

export const missionStatusSchema = z.enum([
  "PLANNING",
  "IN PROGRESS",
  "PAUSED",
  "BLOCKED",
  "DONE",
  "ABORTED",
]);
export type MissionStatus = z.infer<typeof missionStatusSchema>;

/** Which kinds of action wait for the user's approval. */
const hitlPolicySchema = z.object({
  enabled: z.boolean(),
  blockExternalCommunication: z.boolean(),
  blockGitPush: z.boolean(),
  blockFinancialSpend: z.boolean(),
  blockDestructiveFs: z.boolean(),
});
export type HitlPolicy = z.infer<typeof hitlPolicySchema>;

export const defaultHitlPolicy: HitlPolicy = {
  enabled: true,
  blockExternalCommunication: true,
  blockGitPush: true,
  blockFinancialSpend: true,
  blockDestructiveFs: true,
};

const missionMilestoneSchema = z.object({
  /** "milestone-" and the position in the ledger, from 1. */
  id: z.string(),
  title: z.string(),
  status: z.enum(["todo", "in_progress", "done"]),
  botName: z.string().optional(),
});
export type MissionMilestone = z.infer<typeof missionMilestoneSchema>;

const missionTeamMemberSchema = z.object({
  name: z.string(),
  role: z.string(),
  responsibilities: z.string(),
  mcpTools: texts.optional(),
});
export type MissionTeamMember = z.infer<typeof missionTeamMemberSchema>;

export const missionPendingApprovalSchema = z.object({
  id: z.string(),
  requestingBot: z.string(),
  tool: z.string(),
  actionCategory: z.string(),
  summary: z.string(),
  status: z.enum(["pending", "approved", "rejected"]),
  command: z.string().optional(),
  createdAt: time.optional(),
});
export type MissionPendingApproval = z.infer<typeof missionPendingApprovalSchema>;

/** A mission as its ledger file tells it. */
const missionSchema = z.object({
  title: z.string(),
  slug: z.string(),
  status: missionStatusSchema,
  projectId: z.number().nullable(),
  manager: z.string(),
  createdAt: time,
  updatedAt: time,
  objective: z.string(),
  context: texts,
  deliverables: texts,
  milestones: z.array(missionMilestoneSchema),
  teamRoster: z.array(missionTeamMemberSchema),
  /** All approvals, whatever became of them. */
  approvalsPending: z.array(missionPendingApprovalSchema),
  decisions: texts,
  guardrails: texts,
  /** Newest first. */
  history: texts,
  hitlPolicy: hitlPolicySchema,
  activeBot: textOrNull,
  nextMilestoneId: textOrNull,
  lastError: textOrNull,
});
export type Mission = z.infer<typeof missionSchema>;

/** A file that a worker left in the mission's artifacts folder. */
const missionArtifactSchema = z.object({
  name: z.string(),
  relativePath: z.string(),
  fullPath: z.string(),
  size: z.number(),
  updatedAt: time,
  /** In lower case with its dot; empty for none. */
  extension: z.string(),
  isReport: z.boolean(),
});
export type MissionArtifact = z.infer<typeof missionArtifactSchema>;

/** The chat in which a worker did its part. */
const missionChatRunSchema = z.object({
  milestoneId: z.string(),
  milestoneTitle: z.string(),
  botName: z.string(),
  chatId: z.number(),
  lastRunAt: time.nullable(),
  summary: textOrNull,
  status: taskRunStatusSchema,
});
export type MissionChatRun = z.infer<typeof missionChatRunSchema>;

/** Where the mission works right now: its consents wait there. */
const activeChatId = z.number().nullable();

const location = { projectName: z.string(), projectPath: z.string(), missionDirPath: z.string() };

/** A mission as windows see it; only the request for a single one tells of its runs and files. */
const missionViewSchema = z.object({
  ...missionSchema.shape,
  ...location,
  milestones: z.array(
    z.object({
      ...missionMilestoneSchema.shape,
      chatId: z.number().nullish(),
      summary: z.string().nullish(),
      lastRunAt: time.nullish(),
    }),
  ),
  activeChatId: activeChatId.optional(),
  chatRuns: z.array(missionChatRunSchema).optional(),
  artifacts: z.array(missionArtifactSchema).optional(),
});
export type MissionView = z.infer<typeof missionViewSchema>;

const missionSummarySchema = z.object({
  slug: z.string(),
  title: z.string(),
  status: missionStatusSchema,
  manager: z.string(),
  createdAt: time,
  updatedAt: time,
  objective: z.string(),
  totalMilestones: z.number(),
  completedMilestones: z.number(),
  pendingApprovalsCount: z.number(),
  /** Why the last run stopped. */
  lastError: textOrNull,
});

/** A summary with where the mission lives and what it has brought. */
const missionSummaryViewSchema = z.object({
  ...missionSummarySchema.shape,
  ...location,
  projectId: z.number().nullable(),
  artifactsCount: z.number(),
  activeChatId,
  latestChatId: z.number().nullable(),
});
export type MissionSummaryView = z.infer<typeof missionSummaryViewSchema>;

/** None: the default workspace. */
const projectId = z.int().positive().nullish();
const missionRef = z.object({ projectId, slug: missionSlugSchema });

type ProjectRef = { projectId?: number | null | undefined };
const missions = (input: ProjectRef): QueryInvalidationScope => ({
  family: "missions",
  projectId: input.projectId ?? null,
});
const planner = (input: ProjectRef): QueryInvalidationScope => ({
  family: "planner",
  ...(input.projectId != null && { appId: input.projectId }),
});

export const missionContracts = {
  listMissions: defineContract({
    channel: "mission:list-missions",
    input: z.object({ projectId }),
    output: z.array(missionSummaryViewSchema),
  }),
  getMission: defineContract({
    channel: "mission:get-mission",
    input: missionRef,
    output: missionViewSchema,
  }),
  createMission: defineContract({
    channel: "mission:create-mission",
    input: z.object({
      projectId,
      title: z.string().trim().min(1).max(200),
      slug: missionSlugSchema.optional(),
      objective: z.string().trim().min(1).max(5000),
      context: texts.optional(),
      deliverables: texts.optional(),
      manager: z.string().optional(),
      hitlPolicy: hitlPolicySchema.optional(),
      /** The chat that the user comes from. If its model is one of his own, the workers have it, too. */
      fromChatId: z.number().optional(),
    }),
    output: missionViewSchema,
    invalidates: (input) => [missions(input), planner(input)],
  }),
  updateStatus: defineContract({
    channel: "mission:update-status",
    input: z.object({ ...missionRef.shape, status: missionStatusSchema }),
    output: missionViewSchema,
    invalidates: (input) => [missions(input)],
  }),
  startMission: defineContract({
    channel: "mission:start-mission",
    input: missionRef,
    output: missionViewSchema,
    invalidates: (input) => [missions(input), planner(input), { family: "tasks" }],
  }),
  approveAction: defineContract({
    channel: "mission:approve-action",
    input: z.object({
      ...missionRef.shape,
      approvalId: z.string().min(1),
      decision: z.enum(["approved", "rejected"]),
      feedback: z.string().optional(),
    }),
    output: missionViewSchema,
    invalidates: (input) => [missions(input)],
  }),
  readArtifact: defineContract({
    channel: "mission:read-artifact",
    input: z.object({ ...missionRef.shape, relativePath: z.string().min(1) }),
    output: z.object({
      /** Null for what is no text, such as a picture. */
      content: textOrNull,
      ...missionArtifactSchema.pick({ name: true, extension: true, size: true, fullPath: true })
        .shape,
    }),
  }),
};
