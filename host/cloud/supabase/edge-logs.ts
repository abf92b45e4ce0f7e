import { z } from "zod";
import type { AppLogEntry } from "#bridge/contracts/misc.ts";
import { externalError } from "#bridge/shared/errors.ts";
import type { SupabaseProject } from "../app-links.ts";
import { urlPath } from "../url-path.ts";
import { requestSupabase } from "./client.ts";

const defaultWindowMs = 10 * 60_000;
/** Supabase refuses more than 24 hours, and rounds times to a minute. */
const longestWindowMs = 23 * 60 * 60_000;
const roundingMs = 60_000;
/** In the year 5138. */
const latestMilliseconds = 1e14;

/** In ClickHouse's dialect. What the functions write has another source than their requests. */
const newestEntries = `select timestamp, event_message, log_attributes['level'] as level
from logs where source = 'function_logs' order by timestamp desc limit 1000`;

const entrySchema = z.object({
  timestamp: z.union([z.number(), z.string()]),
  event_message: z.string().nullish(),
  level: z.string().nullish(),
});
const responseSchema = z.object({
  result: z.array(entrySchema).nullish(),
  error: z.unknown().optional(),
});

/** What the project's functions have logged after `start`, oldest first. */
export async function fetchSupabaseEdgeLogs(
  { supabaseProjectId, organizationSlug }: SupabaseProject,
  { appId, start }: { appId: number; start?: number },
): Promise<AppLogEntry[]> {
  const now = Date.now();
  const after = Math.max(start || now - defaultWindowMs, now - longestWindowMs);
  // Without an end, it is the present.
  const query = new URLSearchParams({
    sql: newestEntries,
    iso_timestamp_start: new Date(after - roundingMs).toISOString(),
  });
  const path = urlPath`/v1/projects/${supabaseProjectId}/analytics/endpoints/logs`;
  const response = await requestSupabase(organizationSlug, {
    action: "fetch logs",
    path: `${path}?${query.toString()}`,
  });
  const { result, error } = responseSchema.parse(response);
  if (error) {
    const text = typeof error === "string" ? error : JSON.stringify(error);
    throw externalError(`Failed to fetch logs: ${text}`);
  }
  const entries = (result ?? []).map(({ timestamp, event_message: message, level }) => ({
    appId,
    type: "edge-function" as const,
    level: levelOf(level),
    message: message ?? "",
    timestamp: toMilliseconds(timestamp),
    sourceName: /^\[([^\]]+)\]/.exec(message ?? "")?.[1],
  }));
  return entries.filter(({ timestamp }) => timestamp > after).toReversed();
}

function levelOf(level: string | null | undefined): AppLogEntry["level"] {
  if (/^(error|fatal)/i.test(level ?? "")) return "error";
  return /^warn/i.test(level ?? "") ? "warn" : "info";
}

/** ClickHouse writes "2026-01-31 12:00:00.123456" in UTC; a number counts finer units than ours. */
function toMilliseconds(time: number | string): number {
  if (typeof time === "string" && !/^\d+$/.test(time))
    return Date.parse(/(Z|[+-]\d\d:?\d\d)$/.test(time) ? time : `${time.replace(" ", "T")}Z`);
  let milliseconds = Number(time);
  while (milliseconds > latestMilliseconds) milliseconds /= 1000;
  return milliseconds;
}
