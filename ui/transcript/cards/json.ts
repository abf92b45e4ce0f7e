export type JsonRecord = Partial<Record<string, unknown>>;

/** Anything but an object counts as one without members. */
export const asRecord = (value: unknown): JsonRecord =>
  typeof value === "object" && value !== null ? value : {};

export const asText = (value: unknown): string => (typeof value === "string" ? value : "");

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** JSON indented by two spaces; any other text as it is. */
export function prettyJsonWithLanguage(text: string): { code: string; language: "json" | "text" } {
  try {
    return { code: JSON.stringify(JSON.parse(text), null, 2), language: "json" };
  } catch {
    return { code: text, language: "text" };
  }
}
