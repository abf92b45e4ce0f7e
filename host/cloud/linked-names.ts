// The names of an app's Supabase project and Vercel team. Every screen of the app waits for them,
// so a slow service gets a short time, and the windows are told when its result arrives later.
import { setTimeout as delay } from "node:timers/promises";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import type { AppCloud } from "#host/apps/services.ts";
import { getSupabaseProjectName } from "./supabase/projects.ts";
import { getVercelTeamSlug } from "./vercel/account.ts";

const longestWaitMs = 3000;

type Name = string | null;

const lastKnown = new Map<string, Name>();
/** Until its service responds. Requests that join an overdue look-up do not wait again. */
const running = new Map<string, Promise<unknown>>();

export const lookUpLinkedNames: AppCloud["lookUpNames"] = async (app) => {
  const { id, supabaseProjectId, vercelTeamId } = app;
  const [supabaseProjectName, vercelTeamSlug] = await Promise.all([
    supabaseProjectId && lookUp(id, supabaseProjectId, () => getSupabaseProjectName(app)),
    vercelTeamId && lookUp(id, vercelTeamId, () => getVercelTeamSlug(vercelTeamId)),
  ]);
  return { supabaseProjectName, vercelTeamSlug };
};

/** `fetchName` must not fail. */
async function lookUp(appId: number, linkId: string, fetchName: () => Promise<Name>) {
  const key = `${appId}:${linkId}`;
  if (!running.has(key)) {
    let isOverdue = false;
    const deadline = delay(longestWaitMs, null, { ref: false }).then(() => (isOverdue = true));
    const refresh = async () => {
      const name = await fetchName();
      const isNews = isOverdue && name !== (lastKnown.get(key) ?? null);
      lastKnown.set(key, name);
      running.delete(key);
      if (isNews) publishInvalidations([{ family: "app", appId }]);
    };
    running.set(key, Promise.race([refresh(), deadline]));
  }
  await running.get(key);
  return lastKnown.get(key) ?? null;
}
