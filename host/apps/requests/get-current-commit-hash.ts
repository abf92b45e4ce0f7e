import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { gitResolveRef } from "#host/git/index.ts";
import { loadApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";

export function registerGetCurrentCommitHash(): void {
  registerContractHandler(appContracts.getCurrentCommitHash, async (_event, { appId }) => {
    const path = resolveAppDirectory(loadApp(appId));
    return { commitHash: await gitResolveRef({ path }).catch(() => null) };
  });
}
