/** The origins of the candidates that are not trusted yet, each once and in their order. */
export function newTrustedDomainOrigins(existing: string[], candidates: string[]): string[] {
  const trusted = new Set(existing.map(toHttpsOrigin));
  const origins = new Set(candidates.flatMap((candidate) => toHttpsOrigin(candidate) ?? []));
  return [...origins].filter((origin) => !trusted.has(origin));
}

/** Null for a wildcard, which is no origin. */
function toHttpsOrigin(domainOrUrl: string): string | null {
  const host = domainOrUrl
    .trim()
    .toLowerCase()
    .replace(/^[a-z][a-z0-9+.-]*:\/\//, "")
    .replace(/[/?#].*/s, "");
  return host === "" || host.includes("*") ? null : `https://${host}`;
}
