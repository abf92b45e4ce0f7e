import { eq } from "drizzle-orm";
import { expect, test, vi } from "vitest";
import { db, versions } from "#host/core/database/index.ts";
import { startTestHost } from "#testing/host.ts";
import type { VersionCloud } from "../services.ts";
import { commit } from "../test-support/test-preview.ts";
import { checkoutVersion } from "./checkout-version.ts";
import { revertVersion } from "./revert-version.ts";

vi.setConfig({ testTimeout: 30_000 });
const host = startTestHost();

const [monday, tuesday] = ["2026-01-05T10:00:00Z", "2026-01-06T10:00:00Z"];

function setUp(overrides: Partial<VersionCloud> = {}) {
  const app = host.addApp(
    { "page.txt": "one" },
    { neonProjectId: "p", neonDevelopmentBranchId: "dev", neonPreviewBranchId: "preview" },
  );
  const first = app.git("rev-parse", "HEAD");
  const second = commit(app, { "page.txt": "two" });
  db.insert(versions)
    .values([
      { appId: app.id, commitHash: first, neonDbTimestamp: monday },
      { appId: app.id, commitHash: second, neonDbTimestamp: tuesday },
    ])
    .run();

  const env = { branch: "dev", isPushDisabled: false };
  const calls: string[] = [];
  const cloud: VersionCloud = {
    storeDbTimestampAtCurrentVersion: async () => calls.push("mark"),
    async restoreNeonBranch({ branchId, timestamp }) {
      calls.push(`${branchId} to ${timestamp}`);
      return { parentId: "preserved" };
    },
    deleteNeonBranch: async ({ branchId }) => calls.push(`delete ${branchId}`),
    getNeonConnectionUri: async ({ branchId }) => branchId,
    writeDatabaseUrlEnv: async ({ connectionUri }) => (env.branch = connectionUri),
    setDbPushDisabledEnv: async ({ disabled }) => (env.isPushDisabled = disabled),
    formatNeonError: String,
    neonRetentionWindowText: () => "6 hours",
    deployAllSupabaseFunctions: async () => [],
    ...overrides,
  };
  return {
    app,
    env,
    calls,
    preview: () => checkoutVersion(cloud, { appId: app.id, purpose: "preview", ref: first }),
    restore: () =>
      revertVersion(cloud, { appId: app.id, versionId: first, targetBranch: "main" }, () => {}),
  };
}

test("the database follows a preview and a restore", async () => {
  const { app, env, calls, preview, restore } = setUp();
  expect(await preview()).toMatchObject({ runtimeAction: "restart", notification: null });
  expect(env).toEqual({ branch: "preview", isPushDisabled: true });

  expect((await restore()).notification?.message).toContain("including database");
  expect(env).toEqual({ branch: "dev", isPushDisabled: false });
  expect(calls).toEqual([`preview to ${monday}`, "mark", `dev to ${monday}`, "delete preserved"]);
  const rows = db.select().from(versions).where(eq(versions.appId, app.id)).all();
  expect(new Set(rows.map((row) => row.neonDbTimestamp))).toEqual(new Set([monday, null]));
});

test("a refused checkout leaves the app on its own database", async () => {
  const { app, env, preview } = setUp();
  app.write({ "page.txt": "mine" });

  await expect(preview()).rejects.toMatchObject({ code: "UNCOMMITTED_CHANGES" });
  expect(env).toEqual({ branch: "dev", isPushDisabled: false });
});

test("the code is restored even when its data have expired", async () => {
  const { app, restore } = setUp({
    restoreNeonBranch: () => Promise.reject(new Error("timestamp is before Retention Window")),
  });

  expect((await restore()).notification).toEqual({
    kind: "warning",
    message: expect.stringContaining("restore window (6 hours)"),
  });
  expect(app.git("show", "HEAD:page.txt")).toBe("one");
});
