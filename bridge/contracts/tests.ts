/*
 * Sets the channels and data shapes for requests about an app's tests: listing, running, stopping
 * and deleting them, reading a screenshot, moving legacy files, and applying or discarding
 * proposed assertions. A run is described in two ways: the answer of runAppTests carries the
 * results, while the events carry output chunks and the start and finish. Both use the same
 * schemas for file results, infraError and isolation, so a change to one of these reaches the
 * answer and the run-state event alike. The exported types are inferred from the schemas and
 * follow them without further edits.
 */
import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { testFileResultSchema } from "#bridge/shared/test-results.ts";
import { appRefSchema, okSchema } from "./common.ts";
import {
  assertionProposalIdSchema,
  assertionProposalItemsSchema,
} from "#bridge/shared/recorder/records.ts";

/**
 * A plain object of schemas, not a z.object, so that applying can spread it and add its items
 * while discarding wraps it as it is. A field added here becomes part of both inputs.
 */
const proposalRef = {
  appId: z.number(),
  chatId: z.number(),
  proposalId: assertionProposalIdSchema,
};

const testCaseListingSchema = z.object({ title: z.string(), line: z.number() });
export type TestCaseListing = z.infer<typeof testCaseListingSchema>;

/**
 * The default makes a missing list an empty one: { file: "a.spec.ts" } parses to { file:
 * "a.spec.ts", tests: [] }. The inferred type therefore has tests as a required array, and readers
 * need no check for undefined.
 */
const testSpecListingSchema = z.object({
  /** Relative to the app's folder. */
  file: z.string(),
  tests: z.array(testCaseListingSchema).default([]),
});
export type TestSpecListing = z.infer<typeof testSpecListingSchema>;

/** What keeps a run away from the app's real data. */
export const testIsolationSchema = z.object({
  mode: z.enum(["neon-branch", "supabase-test-user", "none"]),
  reason: z.string().optional(),
  canSwitchToPublishableKey: z.boolean().optional(),
});
export type TestIsolation = z.infer<typeof testIsolationSchema>;

/** Why a run or a recording could not be prepared; no fault of the app's tests. */
export const testInfraErrorSchema = z.object({ message: z.string() });
export type TestInfraError = z.infer<typeof testInfraErrorSchema>;

/**
 * The results are required even beside an infraError, so a run that could not be prepared still
 * has to bring an array, which may be empty. An empty array alone thus does not tell why nothing
 * ran.
 */
const testRunResultSchema = z.object({
  appId: z.number(),
  results: z.array(testFileResultSchema),
  infraError: testInfraErrorSchema.optional(),
  isolation: testIsolationSchema.optional(),
});
export type TestRunResult = z.infer<typeof testRunResultSchema>;

const legacyTestFileSchema = z.object({
  file: z.string(),
  /** The moved file would replace one. */
  targetExists: z.boolean(),
});
export type LegacyTestFile = z.infer<typeof legacyTestFileSchema>;

/**
 * Nothing ties ok to the optional fields: { file: "a.ts", ok: false } parses without an error
 * text, so a reader must cope with its absence.
 */
const legacyTestMoveResultSchema = z.object({
  file: z.string(),
  ok: z.boolean(),
  movedTo: z.string().optional(),
  error: z.string().optional(),
});
export type LegacyTestMoveResult = z.infer<typeof legacyTestMoveResultSchema>;

const testOutputEventSchema = z.object({
  appId: z.number(),
  chunk: z.string(),
  phase: z.enum(["setup", "running"]),
});
export type TestOutputEvent = z.infer<typeof testOutputEventSchema>;

/**
 * One shape serves both states, and the schema does not demand results for "finished". Checking
 * the state does not narrow the type, so results and infraError still need their own checks.
 */
const testRunStateEventSchema = z.object({
  appId: z.number(),
  source: z.enum(["panel", "agent"]),
  state: z.enum(["started", "finished"]),
  testFile: z.string().optional(),
  testLine: z.number().optional(),
  grep: z.string().optional(),
  results: z.array(testFileResultSchema).optional(),
  infraError: testInfraErrorSchema.optional(),
  isolation: testIsolationSchema.optional(),
});
export type TestRunStateEvent = z.infer<typeof testRunStateEventSchema>;

/**
 * Limits differ by request: testLine must be a whole number from 1, so 0 is refused, and a
 * migration needs at least one file. In the answer to a deletion, uncommittedReason may be null
 * but not left out.
 */
export const testsContracts = {
  applyTestAssertions: defineContract({
    channel: "tests:apply-assertions",
    input: z.object({ ...proposalRef, items: assertionProposalItemsSchema }),
    output: z.object({
      specPath: z.string(),
      appliedCount: z.number(),
      warning: z.string().optional(),
    }),
  }),
  discardTestAssertions: defineContract({
    channel: "tests:discard-assertions",
    input: z.object(proposalRef),
    output: okSchema,
  }),
  listAppTests: defineContract({
    channel: "tests:list",
    input: appRefSchema,
    output: z.object({ specs: z.array(testSpecListingSchema) }),
  }),
  runAppTests: defineContract({
    channel: "tests:run",
    input: z.object({
      appId: z.number(),
      testFile: z.string().optional(),
      testLine: z.int().positive().optional(),
      headed: z.boolean().optional(),
      parallel: z.boolean().optional(),
    }),
    output: testRunResultSchema,
  }),
  stopAppTests: defineContract({ channel: "tests:stop", input: appRefSchema, output: okSchema }),
  getTestScreenshot: defineContract({
    channel: "tests:screenshot",
    input: z.object({ appId: z.number(), path: z.string() }),
    output: z.object({ dataUrl: z.string().nullable() }),
  }),
  deleteAppTest: defineContract({
    channel: "tests:delete",
    input: z.object({ appId: z.number(), testFile: z.string() }),
    output: z.object({
      file: z.string(),
      committed: z.boolean(),
      uncommittedReason: z.enum(["untracked", "commit-failed"]).nullable(),
    }),
  }),
  detectLegacyTests: defineContract({
    channel: "tests:detect-legacy",
    input: appRefSchema,
    output: z.object({ files: z.array(legacyTestFileSchema) }),
  }),
  migrateLegacyTests: defineContract({
    channel: "tests:migrate-legacy",
    input: z.object({ appId: z.number(), files: z.array(z.string()).min(1) }),
    output: z.object({
      results: z.array(legacyTestMoveResultSchema),
      movedSupportFiles: z.array(z.string()).default([]),
      skippedSupportFiles: z.array(z.string()).default([]),
    }),
  }),
};

export const testsEvents = {
  output: defineEvent({ channel: "tests:output", payload: testOutputEventSchema }),
  runState: defineEvent({ channel: "tests:run-state", payload: testRunStateEventSchema }),
};
