/*
 * Asks the host to discard a list of changes and turns its answer into toasts. `discardChanges`
 * sends the request and `report` picks the messages; a failed request rejects before any toast, so
 * the caller has to handle it.
 */
import type { gitContracts, UncommittedFile } from "#bridge/contracts/git.ts";
import type { ContractOutput } from "#bridge/shared/contract.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

const forLong = { duration: 20_000 };

/** Discards what the user was shown, and says where it is kept and what has stayed. */
export async function discardChanges(appId: number, shown: readonly UncommittedFile[]) {
  // Just these three fields are sent; the status and line counts stay behind.
  const files = shown.map(({ path, oldPath, state }) => ({ path, oldPath, state }));
  report(await ipcClient.git.discardChanges({ appId, files }), files.length);
}

function report(result: ContractOutput<typeof gitContracts.discardChanges>, shownCount: number) {
  const { keptIn, branch, notDiscarded, stillIgnored, storeNote } = result;
  // At most one success shows. If 3 files were shown and all 3 come back in `notDiscarded`, with
  // nothing kept, 3 < 3 is false and only warnings follow.
  if (keptIn !== null)
    showSuccess(phrase("home:shared.versions.discardedKeptIn", { folder: keptIn }), forLong);
  else if (notDiscarded.length < shownCount)
    showSuccess(phrase("home:shared.versions.allChangesDiscarded"));
  // The warnings do not exclude each other, so one answer may raise several.
  if (branch !== null) showWarning(phrase("home:shared.versions.rebaseGivenUp", { branch }));
  if (notDiscarded.length > 0)
    showWarning(phrase("home:shared.versions.notDiscarded", { files: nameSome(notDiscarded) }));
  if (stillIgnored.length > 0)
    showWarning(phrase("home:shared.versions.stillIgnored", { files: nameSome(stillIgnored) }));
  if (storeNote !== null) showWarning(storeNote);
}
