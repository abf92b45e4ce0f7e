import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** A template tag for request paths: no id can add a segment or a query, or leave its own. */
export function urlPath(texts: TemplateStringsArray, ...ids: string[]): string {
  // Encoding does not help with these: URLs resolve "%2e%2e" as well.
  const invalid = ids.find((id) => /^\.{0,2}$/.test(id));
  if (invalid !== undefined)
    throw new VelkrinStudioError(`"${invalid}" is not a valid id`, ErrorKind.Validation);
  return String.raw(texts, ...ids.map(encodeURIComponent));
}
