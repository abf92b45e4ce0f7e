import type { MissionStatus } from "#bridge/contracts/mission.ts";
import { Badge } from "#ui/kit/badge.tsx";

const variants = {
  PLANNING: "line",
  "IN PROGRESS": "ask",
  PAUSED: "plain",
  BLOCKED: "warn",
  DONE: "ok",
  ABORTED: "danger",
} as const;

export function MissionStatusBadge({ status }: { status: MissionStatus }) {
  return <Badge variant={variants[status]}>{status}</Badge>;
}
