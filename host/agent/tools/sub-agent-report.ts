import { z } from "zod";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { truncateToolOutput } from "../tool-set/output.ts";
import { ToolFailure } from "../tool-set/tool.ts";

const reportSchema = z.object({
  status: z.string().optional(),
  statuses: z.record(z.string(), z.string()).default({}),
});

/** A sub-agent that could not do its work ends well, and only its report says so. */
export function passOnReport(report: string, maxLength: number): string {
  const parsed = parseJson(report);
  const shown = isRecord(parsed) ? fitTexts(parsed, maxLength) : report;
  const { status, statuses = {} } = reportSchema.safeParse(parsed).data ?? {};
  if ([status, ...Object.values(statuses)].includes("blocked")) throw new ToolFailure(shown);
  return shown;
}

/** Cuts the longest texts. A cut through the JSON would leave its card without a status. */
function fitTexts(report: object, maxLength: number): string {
  let shown = JSON.stringify(report);
  for (let cap = maxLength; shown.length > maxLength && cap > 100; cap = Math.floor(cap * 0.8)) {
    const cut = (text: string) => String(truncateToolOutput(text, cap));
    shown = JSON.stringify(mapTexts(report, cut));
  }
  return shown;
}
