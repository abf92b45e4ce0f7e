import type { EnvVar } from "#bridge/contracts/misc.ts";

/** Reads the variables of a text such as `.env.local`, in their order; comments are left out. */
export function parseEnvFile(text: string): EnvVar[] {
  return text.split("\n").flatMap((line) => {
    const assignment = line.trim();
    const equals = assignment.indexOf("=");
    if (assignment.startsWith("#") || equals < 1) return [];
    const value = unquote(assignment.slice(equals + 1).trim());
    return { key: assignment.slice(0, equals).trim(), value };
  });
}

/** A quote that is never closed belongs to the value. */
function unquote(text: string): string {
  const double = /^"(.*?)(?<!\\)"/.exec(text);
  if (double) return double[1]!.replaceAll('\\"', '"');
  return /^'(.*?)'/.exec(text)?.[1] ?? text;
}

/** The opposite of `parseEnvFile`; without a line feed at its end. */
export function serializeEnvFile(entries: readonly EnvVar[]): string {
  return entries.map(({ key, value }) => `${key}=${quote(value)}`).join("\n");
}

function quote(value: string): string {
  if (!/[\s#"'=&?]/.test(value)) return value;
  // A backslash at the end would take the closing double quote into the value.
  if (value.endsWith("\\") && !value.includes("'")) return `'${value}'`;
  return `"${value.replaceAll('"', '\\"')}"`;
}
