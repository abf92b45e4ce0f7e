/*
 * Checks that an end-to-end build works without the network. One app is connected to Neon and one
 * to Supabase through the host's own requests, then each applies an answer with a SQL statement.
 * The answers must end without problems, and the recording server must have seen nothing.
 */
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { supabaseContracts } from "#bridge/contracts/supabase.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { applyAnswer, sqlTag } from "./test-support/answers.ts";

process.env.E2E_TEST_BUILD = "true";
const server = serveForTests();
const host = startTestHost();

test("a test build connects both providers and runs SQL without any request", async () => {
  // Both providers' addresses lead to the recording server, so a request that is sent after all
  // shows up in `server.requests`.
  process.env.MORVINT_NEON_API_URL = process.env.MORVINT_SUPABASE_API_URL = server.url;
  const [onNeon, onSupabase] = [host.addApp(), host.addApp()];
  await host.window.request(neonContracts.fakeConnect, undefined);
  await host.window.request(neonContracts.createProject, { appId: onNeon.id, name: "Shop" });
  const link = { appId: onSupabase.id, fakeProjectId: "fake-project-id" };
  await host.window.request(supabaseContracts.fakeConnectAndSetProject, link);

  for (const app of [onNeon, onSupabase])
    expect(await applyAnswer(host, app, [sqlTag("select 1")])).toEqual([]);
  expect(await host.window.request(appContracts.getApp, onSupabase.id)).toMatchObject({
    supabaseProjectName: "Fake Supabase Project",
  });
  expect(server.requests).toEqual([]);
});
