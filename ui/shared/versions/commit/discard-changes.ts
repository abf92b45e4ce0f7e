import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

const forLong = { duration: 20_000 };

/** Discards what the user was shown, and says where it is kept and what has stayed. */
export async function discardChanges(appId: number, shown: readonly UncommittedFile[]) {
  const files = shown.map(({ path, oldPath, state }) => ({ path, oldPath, state }));
  const { keptIn, branch, changedSince, stillIgnored } = await ipcClient.git.discardChanges({
    appId,
    files,
  });
  if (keptIn !== null)
    showSuccess(phrase("home:shared.versions.discardedKeptIn", { folder: keptIn }), forLong);
  else if (changedSince.length < files.length)
    showSuccess(phrase("home:shared.versions.allChangesDiscarded"));
  if (branch !== null) showWarning(phrase("home:shared.versions.rebaseGivenUp", { branch }));
  if (changedSince.length > 0)
    showWarning(phrase("home:shared.versions.changedSince", { files: nameSome(changedSince) }));
  if (stillIgnored.length > 0)
    showWarning(phrase("home:shared.versions.stillIgnored", { files: nameSome(stillIgnored) }));
}
