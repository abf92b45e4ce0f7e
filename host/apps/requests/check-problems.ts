import { miscContracts, type ProblemReport } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { findApp, mayRunToolsOf } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";

const log = createLogger("problems_handlers");

/** What a project lacks for a type check. */
export type TypeCheckFailureKind = "typescript-not-found" | "tsconfig-not-found";

export interface TypeChecks {
  runTypeCheck(project: { appPath: string; mayRunTools: boolean }): Promise<ProblemReport>;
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
    const app = findApp(appId);
    if (!app) throw new VelkrinStudioError(`App not found: ${appId}`, ErrorKind.NotFound);

    const appPath = resolveAppDirectory(app);
    try {
      return await checks.runTypeCheck({ appPath, mayRunTools: mayRunToolsOf(appId) });
    } catch (error) {
      const kind = checks.typeCheckFailureKind(error);
      if (!kind) {
        log.error("Error checking problems:", error);
        throw error;
      }
      const message = await checks.typeCheckUnavailableMessage({ kind, appPath });
      log.info("Type checking precondition failed:", message);
      throw new VelkrinStudioError(message, ErrorKind.Precondition, { cause: error });
    }
  });
}
