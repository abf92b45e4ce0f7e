import { type JSONSchema7, jsonSchema, type Schema } from "ai";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";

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
