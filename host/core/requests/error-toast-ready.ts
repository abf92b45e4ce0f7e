/*
 * Passes the window that reports itself ready to `markErrorToastReady`, whose result becomes the
 * answer to the request.
 */
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { markErrorToastReady } from "../settings/index.ts";

export function registerErrorToastReadyHandler(): void {
  registerContractHandler(miscContracts.rendererErrorToastReady, ({ sender }) =>
    markErrorToastReady(sender),
  );
}
