/*
 * Shows the status of a mission as a badge. The status picks the badge variant from one table and
 * the text from another, so a status added to the contract needs an entry in both.
 */
import type { MissionStatus } from "#bridge/contracts/mission.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

const variants = {
  PLANNING: "line",
  "IN PROGRESS": "ask",
  PAUSED: "plain",
  BLOCKED: "warn",
  DONE: "ok",
  ABORTED: "danger",
} as const;

/**
 * These are phrases, not finished text: the component translates them at render with its own `t`.
 */
export const missionStatusTexts = {
  PLANNING: phrase("home:automation.missions.status.planning"),
  "IN PROGRESS": phrase("home:automation.missions.status.inProgress"),
  PAUSED: phrase("home:automation.missions.status.paused"),
  BLOCKED: phrase("home:automation.missions.status.blocked"),
  DONE: phrase("home:automation.missions.status.done"),
  ABORTED: phrase("home:automation.missions.status.aborted"),
};

export function MissionStatusBadge({ status }: { status: MissionStatus }) {
  const { t } = useTranslator();
  return <Badge variant={variants[status]}>{t(missionStatusTexts[status])}</Badge>;
}
