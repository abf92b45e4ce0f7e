import { errorMessage } from "#bridge/shared/errors.ts";
import { isOnTestBranch, loadApp } from "#host/apps/app-records.ts";
import { createLogger } from "#host/base/logging.ts";
import { reconcileNeonTestBranch } from "#host/cloud/neon/test-branches.ts";

const log = createLogger("isolated_test_db");

/**
 * Tries to point such an app back at its real branch. Call it before claiming the app: it queues for
 * the same resources, and would wait for its caller forever.
 */
export async function leaveTestBranch(appId: number): Promise<void> {
  const app = loadApp(appId);
  if (!isOnTestBranch(app)) return;
  await reconcileNeonTestBranch(app).catch((error: unknown) =>
    log.error(`App ${appId}: failed to recover the prior test branch: ${errorMessage(error)}`),
  );
}

export const notRestoredFrom = (previous: "session" | "operation") =>
  `Morvint Studio couldn't restore this app's real database settings from the previous ${previous}. Retry after checking the Neon connection.`;
