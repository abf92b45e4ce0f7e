import { type JSONSchema7, jsonSchema, type Schema } from "ai";
import { z } from "zod";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { unescapeVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";

/**
 * Describes an input to the model. The model client refuses none by it: such an input would not reach
 * the loop stop, and its message would be of little use to the model. It only unquotes values, before
 * a policy judges the call or the user sees it.
 */
export function objectToolSchema(input: z.ZodType): Schema {
  const { $schema: _, ...described } = z.toJSONSchema(input, {
    io: "input",
    target: "draft-7",
    // Allowing more properties is the default, and not every provider knows the keyword.
    override({ zodSchema, jsonSchema: schema }) {
      if (zodSchema instanceof z.ZodObject) delete schema.additionalProperties;
    },
  });
  return jsonSchema({ required: [], ...described } as JSONSchema7, {
    validate: (value) => ({ success: true, value: unquoteValues(input, value) }),
  });
}

/** The input of an MCP server's tool. The server itself refuses a call that does not fit. */
export function mcpToolSchema(schema: JSONSchema7): Schema {
  return jsonSchema(schema, {
    validate(value) {
      try {
        const input = z.fromJSONSchema(schema as z.core.JSONSchema.JSONSchema);
        return { success: true, value: unquoteValues(input, value) };
      } catch {
        // Not every schema can be read.
        return { success: true, value };
      }
    },
  });
}

/**
 * Some models send lists, objects, numbers and flags as texts, however often they are told, and many
 * a single value without its list.
 */
function unquoteValues(schema: z.ZodType, input: unknown): unknown {
  const issues = schema.safeParse(input).error?.issues ?? [];
  for (const issue of issues) {
    const { path } = issue;
    const value = path.reduce<unknown>((parent, key) => (parent as never)?.[key], input);
    if (issue.code !== "invalid_type" || typeof value !== "string") continue;
    const read = parseJson(value);
    const isItem = issue.expected === "array" && read !== null && /^[^\s[{]\S*$/.test(value);
    const meant = isItem ? [typeof read === "string" ? read : value] : read;
    if (meant !== undefined && typeof meant !== "string")
      return unquoteValues(schema, replaceAt(input, path, meant));
  }
  return input;
}

function replaceAt(value: unknown, [key, ...rest]: PropertyKey[], by: unknown): unknown {
  if (key === undefined) return by;
  if (Array.isArray(value))
    return value.map((item: unknown, index) => (index === key ? replaceAt(item, rest, by) : item));
  const record = value as Record<PropertyKey, unknown>;
  return { ...record, [key]: replaceAt(record[key], rest, by) };
}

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
