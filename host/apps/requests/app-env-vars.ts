import { isDeepStrictEqual } from "node:util";
import { type EnvVarChange, miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { errorMessage, validationError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { folderOfApp } from "../app-records.ts";
import {
  changeEnvText,
  mapEnvText,
  parseEnvFile,
  readEnvEntries,
  readReferences,
  readReferenceWriter,
  rewriteEnvLocal,
  serializeEnvFile,
} from "../env-file.ts";
import type { TellRunningApp } from "../services.ts";
import { writeInFolder } from "../work-in-folder.ts";

const log = createLogger("app_env_vars_handlers");

/** Handles the requests on the variables that an app finds in its environment on this machine. */
export function registerAppEnvVarHandlers(tellRunningApp: TellRunningApp): void {
  const read = (appId: number) =>
    explained("Failed to get environment variables", () =>
      readEnvEntries({ appPath: folderOfApp(appId) }),
    );
  registerContractHandler(miscContracts.getAppEnvVars, async (_event, { appId }) =>
    (await read(appId)).map(({ key }) => key),
  );
  registerContractHandler(miscContracts.revealAppEnvVar, async (_event, { appId, key }) => {
    // When a key is assigned several times, the last one counts.
    const entry = (await read(appId)).findLast((one) => one.key === key);
    return readReferences(folderOfApp(appId), entry?.value ?? "");
  });

  registerContractHandler(miscContracts.changeAppEnvVars, (_event, { appId, changes }) =>
    explained("Failed to set environment variables", async () => {
      for (const { to } of changes) {
        // A line break in a name, say, would begin another variable.
        if (to && !isDeepStrictEqual(parseEnvFile(serializeEnvFile([to])), [to]))
          throw validationError(
            `"${to.key}" can't be stored in .env.local with this name and value`,
          );
      }
      await writeInFolder(appId, "change-app-env-vars", async (folder) => {
        const keys = changes.flatMap(({ to }) => to?.key ?? []);
        const write = await readReferenceWriter(folder, keys);
        const written = changes.map(({ to, ...change }) => ({
          ...change,
          ...(to && { to: { ...to, value: write(to.value) } }),
        }));
        await rewriteEnvLocal(folder, (text) => written.reduce(applyChange, text ?? ""));
      });
      tellRunningApp({ appId, changedPaths: [".env.local"] });
    }),
  );
}

/** Keeps the user's comments and layout. */
function applyChange(text: string, { from, to }: EnvVarChange): string {
  const isThere = parseEnvFile(text).some(({ key }) => key === from);
  if (to && (!isThere || to.key === from)) return changeEnvText(text, { [to.key]: to.value });
  // Another one of the new name would count in its place.
  const others = to ? changeEnvText(text, { [to.key]: null }) : text;
  return mapEnvText(others, (entry) => (entry.key === from ? (to ?? null) : entry));
}

/** Puts what failed before the reason. */
async function explained<T>(failure: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    log.error(`${failure}:`, error);
    const reason = errorMessage(error) || "Unknown error";
    throw new Error(`${failure}: ${reason}`, { cause: error });
  }
}
