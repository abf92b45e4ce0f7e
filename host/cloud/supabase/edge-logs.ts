import type { AppLogEntry } from "#bridge/contracts/misc.ts";
import { externalError } from "#bridge/shared/errors.ts";
import type { SupabaseProject } from "../app-links.ts";
import { urlPath } from "../url-path.ts";
import { requestSupabase } from "./client.ts";

const defaultWindowMs = 10 * 60_000;

interface EdgeLogResponse {
  /** The times are in microseconds. */
  result?: { timestamp: number; event_message?: string; metadata?: { level?: string }[] }[];
  error?: unknown;
}

/** What the project's functions have logged after `start`, oldest first. */
export async function fetchSupabaseEdgeLogs(
  { supabaseProjectId, organizationSlug }: SupabaseProject,
  { appId, start }: { appId: number; start?: number },
): Promise<AppLogEntry[]> {
  const now = Date.now();
  const sql = [
    "SELECT timestamp, event_message, metadata",
    "FROM function_logs",
    ...(start ? [`WHERE timestamp > TIMESTAMP_MICROS(${Math.round(start * 1000)})`] : []),
    "ORDER BY timestamp ASC",
    "LIMIT 1000",
  ].join("\n");
  const query = new URLSearchParams({
    sql,
    iso_timestamp_start: new Date(start || now - defaultWindowMs).toISOString(),
    iso_timestamp_end: new Date(now).toISOString(),
  });
  const path = urlPath`/v1/projects/${supabaseProjectId}/analytics/endpoints/logs.all`;
  const { result, error } = await requestSupabase<EdgeLogResponse>(organizationSlug, {
    action: "fetch logs",
    path: `${path}?${query.toString()}`,
  });
  if (error) {
    const text = typeof error === "string" ? error : JSON.stringify(error);
    throw externalError(`Failed to fetch logs: ${text}`);
  }
  return (result ?? []).map((row) => {
    const level = row.metadata?.[0]?.level;
    const message = row.event_message ?? "";
    return {
      appId,
      type: "edge-function",
      level: level === "error" || level === "warn" ? level : "info",
      message,
      timestamp: row.timestamp / 1000,
      sourceName: /^\[([^\]]+)\]/.exec(message)?.[1],
    };
  });
}
