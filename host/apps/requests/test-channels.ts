/*
 * Adds two channels through which a test writes a state straight into the stored apps, found by
 * name. The input is parsed with zod in each handler, so a malformed one throws before the
 * database is touched.
 */
import { eq } from "drizzle-orm";
import { z } from "zod";
import { addHandler } from "#bridge/host/handlers.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { apps, db } from "#host/core/database/index.ts";

const blueprintInput = z.object({ appName: z.string(), value: z.boolean() });
const neonInput = z.object({ appName: z.string() });

/** Lets tests of the whole application put an app into a state that takes outside services. */
export function registerTestChannels(): void {
  addHandler("test:set-needs-app-blueprint", (_event, input) => {
    const { appName, value } = blueprintInput.parse(input);
    const { changes } = db
      .update(apps)
      .set({ needsAppBlueprint: value })
      .where(eq(apps.name, appName))
      .run();
    // `changes` counts the updated rows, so a mistyped name fails at once instead of leaving the
    // test with an unprepared app. If several apps share the name, all are changed.
    if (changes === 0) throw new Error(`No app found for name=${appName}`);
  });

  addHandler("test:set-neon-auth-fixture", (_event, input) => {
    const { appName } = neonInput.parse(input);
    const matching = db.select().from(apps).where(eq(apps.name, appName)).all();
    // Stricter than the channel above: both no match and two matches are refused, before anything
    // is written.
    if (matching.length !== 1) {
      const message = `Expected exactly one app named ${appName}, but matched ${matching.length}`;
      throw new VelkrinStudioError(message, ErrorKind.Validation);
    }
    // The development branch is also the active one, so both fields hold the same id.
    db.update(apps)
      .set({
        neonProjectId: "test-project-id",
        neonDevelopmentBranchId: "test-development-branch-id",
        neonActiveBranchId: "test-development-branch-id",
        neonDevelopmentAuthCookieSecret: "mock-crumb-hushval",
      })
      .where(eq(apps.name, appName))
      .run();
  });
}
