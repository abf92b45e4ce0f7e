/*
 * Answers the request for an app's location by showing a folder picker that starts at the given
 * default path.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { pickFolder } from "../pick-folder.ts";
import type { AppServices } from "../services.ts";

/** Lets the user choose where an app shall be. */
export function registerSelectAppLocation({ shell }: AppServices): void {
  registerContractHandler(appContracts.selectAppLocation, async (event, { defaultPath }) => {
    const title = "Select a folder where this app will be stored";
    const path = await pickFolder(shell, event, { title, create: true, startIn: defaultPath });
    // A null path means that nothing was chosen, and the flag is derived from it so the two always
    // agree.
    return { path, canceled: path === null };
  });
}
