import { mkdir } from "node:fs/promises";
import { loadApp } from "./app-records.ts";
import { resolveAppDirectory } from "./names.ts";
import { appOperationCoordinator, readResourceClaim } from "./operation-coordinator.ts";

/**
 * Changes files of a project while its folder stays where it is. What is written during a move would
 * go into the folder that the move leaves behind, and be lost with it.
 */
export function workInFolder<T>(
  appId: number,
  operation: string,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const request = { appId, operation, resources: [readResourceClaim("app-path")] };
  return appOperationCoordinator.run(request, async () => {
    const app = loadApp(appId);
    const folder = resolveAppDirectory(app);
    // That of a chat project is made when something comes into it.
    if (app.type === "chat") await mkdir(folder, { recursive: true });
    return work(folder);
  });
}
