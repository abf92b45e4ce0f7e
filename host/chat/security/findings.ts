import { createHash } from "node:crypto";
import { type SecurityFinding, securityFindingSchema } from "#bridge/contracts/security.ts";
import { parseResponseTags } from "../response-tags/parsers.ts";

/** Begins the prompt of a review. */
export const securityReviewCommand = "/security-review";

export function parseSecurityFindings(text: string): SecurityFinding[] {
  return parseResponseTags(text).flatMap(({ kind, attributes: { title, level }, content }) => {
    if (kind !== "security-finding") return [];
    const finding = {
      title: title?.trim(),
      level: level?.toLowerCase(),
      description: content.trim(),
    };
    return securityFindingSchema.safeParse(finding).data ?? [];
  });
}

/** The key under which a fix chat is stored: the same for the same findings in any order. */
export function securityFindingsFingerprint(findings: SecurityFinding[]): string {
  const digests = findings
    .map(({ title, level, description }) =>
      sha256(JSON.stringify([title.trim(), level, description.trim()])),
    )
    .toSorted();
  const joined = digests.join("|");
  return digests.length === 1 ? joined : sha256(joined);
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
