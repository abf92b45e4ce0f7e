import { randomUUID } from "node:crypto";
import { z } from "zod";

type Schema = z.core.JSONSchema.JSONSchema;

/** Valid values by the name of their field; "" names an input that is no object. */
export type KnownValues = Readonly<Record<string, unknown>>;

export interface JunkInput {
  /** Such as "entries.path: a NUL byte". */
  what: string;
  value: unknown;
}

/** What the junk would create if it led out of its folder, or were taken for an option. */
export const escapedName = "escaped";

const wrongTypes = { null: null, "a wrong type": [[]] };

const junkByType: Record<string, Record<string, unknown>> = {
  string: {
    // First, so that what stores it replaces it at once: large settings make every write slow.
    "a huge text": "junk ".repeat(30_000),
    empty: "",
    "a NUL byte": "a\0b",
    "two dots": "..",
    "a path upwards": `../../../${escapedName}`,
    "an option": `--output=../../../${escapedName}`,
  },
  number: { negative: -1, "a fraction": 0.5, huge: 1e300 },
};

/** Inputs that are valid but for one field, for each field of the schema and each kind of junk. */
export function junkInputs(schema: z.ZodType, known: KnownValues): JunkInput[] {
  const root = z.toJSONSchema(schema, { io: "input", unrepresentable: "any" });
  return [...spoil(root, "", known)];
}

function* spoil(schema: Schema, path: string, known: KnownValues): Generator<JunkInput> {
  const branches = branchesOf(schema);
  if (branches) {
    for (const branch of branches) yield* spoil(branch, path, known);
    return;
  }
  // Ids of operations are only compared, and with each of them the whole operation would run.
  if (/operationId$/i.test(path)) return;
  const type = schema.type === "integer" ? "number" : String(schema.type);
  for (const [name, value] of Object.entries({ ...wrongTypes, ...junkByType[type] }))
    yield { what: `${path}: ${name}`, value };

  const below = (key: string) => (path ? `${path}.${key}` : key);
  if (isSchema(schema.items))
    for (const { what, value } of spoil(schema.items, path, known)) yield { what, value: [value] };
  for (const [key, field] of fieldsOf(schema))
    for (const { what, value } of spoil(field, below(key), known))
      yield { what, value: { ...(validValue(schema, path, known) as object), [key]: value } };
}

/** Optional fields are left out. */
function validValue(schema: Schema, path: string, known: KnownValues): unknown {
  const [branch] = branchesOf(schema) ?? [];
  if (branch) return validValue(branch, path, known);
  if ("const" in schema) return schema.const;
  if (schema.enum) return schema.enum[0];
  if (isSchema(schema.items)) return [validValue(schema.items, path, known)];
  if (schema.type === "object")
    return Object.fromEntries(
      fieldsOf(schema)
        .filter(([key]) => schema.required?.includes(key))
        .map(([key, field]) => [key, validValue(field, key, known)]),
    );
  const name = path.split(".").at(-1) ?? "";
  if (schema.type === "boolean") return false;
  if (schema.type === "string") {
    if (schema.format === "uuid") return randomUUID();
    return typeof known[name] === "string" ? known[name] : `valid-${randomUUID().slice(0, 8)}`;
  }
  return known[name] ?? Math.max(schema.minimum ?? 1, 1);
}

function branchesOf(schema: Schema): Schema[] | undefined {
  const types = Array.isArray(schema.type)
    ? schema.type.map((type) => ({ ...schema, type }))
    : null;
  return (schema.anyOf ?? schema.oneOf ?? types)?.filter(({ type }) => type !== "null");
}

function fieldsOf({ properties = {} }: Schema): [string, Schema][] {
  return Object.entries(properties).filter((entry): entry is [string, Schema] =>
    isSchema(entry[1]),
  );
}

function isSchema(value: unknown): value is Schema {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
