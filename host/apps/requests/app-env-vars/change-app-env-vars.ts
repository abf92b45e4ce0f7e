/*
 * Applies single changes to an app's .env.local, each turning the variable named by "from" into
 * the entry "to". All new entries are checked first, then the changes run in order over one text,
 * each seeing the result of the one before. The running app is told only after the file has been
 * written.
 */
import { isDeepStrictEqual } from "node:util";
import { type EnvVarChange, miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { validationError } from "#bridge/shared/errors.ts";
import {
  changeEnvText,
  mapEnvText,
  parseEnvFile,
  rewriteEnvLocal,
  serializeEnvFile,
} from "../../env-file.ts";
import type { TellRunningApp } from "../../services.ts";
import { writeInFolder } from "../../work-in-folder.ts";
import { explained } from "./explained.ts";

export function registerChangeAppEnvVars(tellRunningApp: TellRunningApp): void {
  registerContractHandler(miscContracts.changeAppEnvVars, (_event, { appId, changes }) =>
    explained("Failed to set environment variables", async () => {
      // Checking every change before writing keeps one bad entry from leaving the others half
      // applied.
      for (const { to } of changes) {
        // A line break in a name, say, would begin another variable.
        if (to && !isDeepStrictEqual(parseEnvFile(serializeEnvFile([to])), [to]))
          throw validationError(
            `"${to.key}" can't be stored in .env.local with this name and value`,
          );
      }
      await writeInFolder(appId, "change-app-env-vars", (folder) =>
        rewriteEnvLocal(folder, (text) => changes.reduce(applyChange, text ?? "")),
      );
      tellRunningApp({ appId, changedPaths: [".env.local"] });
    }),
  );
}

/** Keeps the user's comments and layout. */
function applyChange(text: string, { from, to }: EnvVarChange): string {
  // An unknown "from" makes the change an addition, and an unchanged name makes it a new value;
  // both need no renaming.
  const isThere = parseEnvFile(text).some(({ key }) => key === from);
  if (to && (!isThere || to.key === from)) return changeEnvText(text, { [to.key]: to.value });
  // Another one of the new name would count in its place.
  const others = to ? changeEnvText(text, { [to.key]: null }) : text;
  // With "A=1, B=0", changing A into B=2 first drops the old B, then puts B=2 where A was. Without
  // a new entry, null takes A out.
  return mapEnvText(others, (entry) => (entry.key === from ? (to ?? null) : entry));
}
