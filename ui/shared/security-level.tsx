/*
 * Keeps the severity levels as one ordered list, from which the type, the guard and the table of
 * looks follow, and draws a level as a coloured badge. A value of unknown origin has to pass
 * isSecurityLevel first, because the table is indexed without a fallback.
 */
import { CircleAlert, Info, type LucideIcon, TriangleAlert } from "lucide-react";
import type { ComponentProps } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import type { Hue } from "#ui/kit/hue.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The most severe first. */
export const securityLevels = ["critical", "high", "medium", "low"] as const;
export type SecurityLevel = (typeof securityLevels)[number];

export const isSecurityLevel = (value: unknown): value is SecurityLevel =>
  securityLevels.some((level) => level === value);

/**
 * The Record over SecurityLevel makes the type check fail when a new level has no entry here.
 * Critical and high share the red hue, so icon and badge props tell them apart.
 */
const looks: Record<
  SecurityLevel,
  { Icon: LucideIcon; hue: Hue; badge: ComponentProps<typeof Badge> }
> = {
  critical: { Icon: TriangleAlert, hue: "red", badge: { variant: "danger" } },
  high: { Icon: CircleAlert, hue: "red", badge: { hue: "red" } },
  medium: { Icon: CircleAlert, hue: "amber", badge: { hue: "amber" } },
  low: { Icon: Info, hue: "slate", badge: { hue: "slate" } },
};

export const securityLevelAccent = (level: SecurityLevel): Hue => looks[level].hue;

export function SecurityLevelBadge({ level, count }: { level: SecurityLevel; count?: number }) {
  const { t } = useTranslator("home");
  const { Icon, badge } = looks[level];
  return (
    <Badge {...badge} className="capitalize">
      <Icon />
      {count === undefined
        ? t(`shared.securityLevels.${level}`)
        : t(`shared.securityLevelCounts.${level}`, { count })}
    </Badge>
  );
}
