import { type FolderOperation, workInFolder } from "#host/apps/work-in-folder.ts";
import { interruptInstall } from "#host/runner/servers/runtime-service.ts";

/**
 * `workInFolder` for what gives an app the files of another version. It waits for no installation of the
 * present one's packages, which goes on behind it with those of the other.
 */
export const changeVersion: typeof workInFolder = (
  appId,
  request: string | FolderOperation,
  work,
) => {
  const change = workInFolder(appId, request, work);
  interruptInstall(appId);
  return change;
};
