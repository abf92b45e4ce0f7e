import { supabaseProjectOf } from "#host/cloud/app-links.ts";
import { readRuntimeMode } from "#host/runner/servers/running-apps.ts";
import {
  type IsolatedTestEnvironment,
  type IsolationRequest,
  withoutIsolation,
} from "./environment.ts";
import { setupNeonTestBranch } from "./neon.ts";
import { setupSupabaseTestUser } from "./supabase.ts";

/**
 * Never rejects. The caller holds `claimsOfUnknownWork`, and in every case calls the teardown before he
 * lets go of them.
 */
export async function setupIsolatedTestEnvironment(
  request: IsolationRequest,
): Promise<IsolatedTestEnvironment> {
  const project = supabaseProjectOf(request.app);
  if (project) return setupSupabaseTestUser(request, project);
  if (!request.app.neonProjectId) return withoutIsolation();
  const runtimeMode = readRuntimeMode();
  if (runtimeMode === "host") return setupNeonTestBranch(request);
  return withoutIsolation(
    `Isolated test data isn't available in ${runtimeMode} runtime yet — tests run against your current data.`,
  );
}
