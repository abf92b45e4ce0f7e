import { miscContracts, type ProblemReport } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notFoundError, preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { findApp } from "../app-records.ts";
import { workInFolder } from "../work-in-folder.ts";

const log = createLogger("problems_handlers");

/** What a project lacks for a type check. */
export type TypeCheckFailureKind = "typescript-not-found" | "tsconfig-not-found";

export interface TypeChecks {
  /** Waits for an installation of the app's packages. */
  checkTypesOfApp(project: { appId: number; appPath: string }): Promise<ProblemReport>;
  /** Undefined for a failure that is not the project's. */
  typeCheckFailureKind(error: unknown): TypeCheckFailureKind | undefined;
  /** What the user can do about it. */
  typeCheckUnavailableMessage(failure: {
    kind: TypeCheckFailureKind;
    appPath: string;
  }): Promise<string> | string;
}

/** Handles the request for the problems that the type check finds in an app. */
export function registerProblemsHandlers(checks: TypeChecks): void {
  registerContractHandler(miscContracts.checkProblems, async (_event, { appId }) => {
    if (!findApp(appId)) throw notFoundError(`App not found: ${appId}`);
    return workInFolder(appId, "check-problems", async (appPath) => {
      try {
        return await checks.checkTypesOfApp({ appId, appPath });
      } catch (error) {
        const kind = checks.typeCheckFailureKind(error);
        if (!kind) {
          log.error("Error checking problems:", error);
          throw error;
        }
        const message = await checks.typeCheckUnavailableMessage({ kind, appPath });
        log.info("Type checking precondition failed:", message);
        throw preconditionError(message, error);
      }
    });
  });
}
