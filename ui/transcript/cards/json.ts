export type JsonRecord = Partial<Record<string, unknown>>;

/** Anything but an object counts as one without members. */
export const asRecord = (value: unknown): JsonRecord =>
  typeof value === "object" && value !== null ? value : {};

export const asText = (value: unknown): string => (typeof value === "string" ? value : "");

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

type Reviver = (key: string, value: unknown, context: { source?: string }) => unknown;
interface ExactJson {
  parse(text: string, reviver: Reviver): unknown;
  rawJSON(text: string): object;
}
// The types of the language's version do not have these yet.
const exactJson = JSON as unknown as ExactJson;

/** A long id stays as it is written: JavaScript would round the number. Undefined for what is no JSON. */
export function parseExactJson(text: string): unknown {
  try {
    return exactJson.parse(text, (_key, value, { source = "" }) =>
      /^-?\d{16,}$/.test(source) ? exactJson.rawJSON(source) : value,
    );
  } catch {
    return undefined;
  }
}

/** JSON indented by two spaces; any other text as it is. */
export function prettyJsonWithLanguage(text: string): { code: string; language: "json" | "text" } {
  const value = parseExactJson(text);
  return value === undefined
    ? { code: text, language: "text" }
    : { code: JSON.stringify(value, null, 2), language: "json" };
}
