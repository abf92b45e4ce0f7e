import { z } from "zod";
import { isRecord } from "#bridge/shared/json.ts";
import { unescapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";

/**
 * What the model means: it sends null for fields that it leaves out, and quotes our tags as the
 * results of tools do.
 */
export function restoreInput(value: unknown): unknown {
  if (typeof value === "string") return unescapeVelkrinTags(value);
  if (Array.isArray(value)) return value.map(restoreInput);
  if (!isRecord(value)) return value;
  const entries = Object.entries(value).filter(([, field]) => field !== null);
  return Object.fromEntries(entries.map(([key, field]) => [key, restoreInput(field)]));
}

/** Throws an error that tells the model what to send instead. */
export function parseToolInput<Input>(schema: z.ZodType<Input>, input: unknown): Input {
  const result = schema.safeParse(input, { error: describeIssue });
  if (result.success) return result.data;
  throw new Error([...new Set(result.error.issues.map(({ message }) => message))].join(" "));
}

/**
 * Models pass what a tool of this name takes elsewhere. Untold, they would take the uncommitted changes
 * for the difference between the two branches that they named.
 */
export function describeIgnoredFields(schema: z.ZodType, input: unknown): string {
  if (!(schema instanceof z.ZodObject) || schema.def.catchall || !isRecord(input)) return "";
  const ignored = Object.keys(input).filter((field) => !(field in schema.shape));
  return ignored.length > 0
    ? `\n[Ignored, since this tool does not take it: ${ignored.join(", ")}]`
    : "";
}

function describeIssue(issue: z.core.$ZodRawIssue): string {
  const field = issue.path?.join(".") || "The input";
  if (issue.input === undefined) return `${field} is required.`;
  if (issue.code === "invalid_type") return `${field} must be of type ${issue.expected}.`;
  if (issue.code === "invalid_value") return `${field} must be one of: ${issue.values.join(", ")}.`;
  if (issue.code === "too_small") return `${field} must not be empty.`;
  return `${field} is not valid.`;
}
