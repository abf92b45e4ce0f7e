/*
 * Answers with the commit hash that git resolves in an app's folder.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { gitResolveRef } from "#host/git/index.ts";
import { folderOfApp } from "../app-records.ts";

export function registerGetCurrentCommitHash(): void {
  registerContractHandler(appContracts.getCurrentCommitHash, async (_event, { appId }) => {
    const path = folderOfApp(appId);
    // A failure to resolve it, as without a repository, gives null instead of an error.
    return { commitHash: await gitResolveRef({ path }).catch(() => null) };
  });
}
