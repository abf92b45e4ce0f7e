import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { ToolFailure } from "../tool-set/tool.ts";

const reportSchema = z.object({
  status: z.string().optional(),
  statuses: z.record(z.string(), z.string()).default({}),
});

/** A sub-agent that could not do its work ends well, and only its report says so. */
export function failIfBlocked(report: string): string {
  const { status, statuses = {} } = reportSchema.safeParse(parseJson(report)).data ?? {};
  if ([status, ...Object.values(statuses)].includes("blocked")) throw new ToolFailure(report);
  return report;
}
