import { createHash } from "node:crypto";
import { type SecurityFinding, securityFindingSchema } from "#bridge/contracts/security.ts";

const findingTag =
  /<velkrin-studio-security-finding\s+title="([^"]+)"\s+level="(critical|high|medium|low)">(.*?)<\/velkrin-studio-security-finding>/gs;

export function parseSecurityFindings(text: string): SecurityFinding[] {
  return Array.from(text.matchAll(findingTag), ([, title, level, description]) =>
    securityFindingSchema.parse({ title: title?.trim(), level, description: description?.trim() }),
  );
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
