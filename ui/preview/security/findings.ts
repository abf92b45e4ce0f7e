import { quoteOutsideText } from "#bridge/shared/outside-text.ts";
import type { Translator } from "#ui/base/translations/translator.ts";
import type { SecurityFinding, SecurityReview } from "#bridge/contracts/security.ts";
import { securityLevels } from "#ui/shared/security-level.tsx";

/** With the chat that works on it, if there is one. */
export type ReviewedFinding = SecurityReview["findings"][number];

export function securityFindingKey({ title, level, description }: SecurityFinding): string {
  return JSON.stringify({ title, level, description });
}

/** The most severe first; those of one level keep the order of the review. */
export function sortByLevel(findings: readonly ReviewedFinding[]): ReviewedFinding[] {
  return findings.toSorted(
    (a, b) => securityLevels.indexOf(a.level) - securityLevels.indexOf(b.level),
  );
}

// Not translated: the model reads it. What a review says may come from a file.
export function buildSecurityFixPrompt(findings: readonly SecurityFinding[]): string {
  const heading = ({ title, level }: SecurityFinding) => `**${title}** (${level} severity)`;
  const [only] = findings;
  if (only && findings.length === 1)
    return `Please fix the following security issue in a simple and effective way:${quoteOutsideText(`${heading(only)}\n\n${only.description}`)}`;
  const items = findings.map(
    (finding, index) => `${index + 1}. ${heading(finding)}\n${finding.description}`,
  );
  return `Please fix the following ${findings.length} security issues in a simple and effective way:${quoteOutsideText(items.join("\n\n"))}`;
}

export function formatReviewAge(
  timestamp: string,
  now: number,
  { t, format }: Pick<Translator, "t" | "format">,
): string {
  const reviewed = Date.parse(timestamp);
  return now - reviewed < 60_000
    ? t("home:preview.security_panel.justNow")
    : format.age(reviewed, now);
}
