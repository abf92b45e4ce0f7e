import { randomUUID } from "node:crypto";
import { morvintContracts as contracts } from "#bridge/contracts/morvint.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import {
  ErrorKind,
  errorMessage,
  isVelkrinStudioError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import type { MobileHostBridge } from "./bridge.ts";
import { deviceTokenPrefix } from "./identity/key-store.ts";

const ok = { ok: true } as const;

/** Gives a failure that has no kind yet this one. */
function failAs(kind: ErrorKind, fallback: string) {
  return (cause: unknown): never => {
    if (isVelkrinStudioError(cause)) throw cause;
    throw new VelkrinStudioError(errorMessage(cause) || fallback, kind, { cause });
  };
}

export function registerMobileRemoteHandlers(bridge: MobileHostBridge): void {
  registerContractHandler(contracts.getStatus, () => bridge.getStatus());

  registerContractHandler(contracts.enrollDevice, (_event, input) =>
    bridge.enrollDevice(input).catch(failAs(ErrorKind.External, "Enrollment failed")),
  );
  registerContractHandler(contracts.directLogin, (_event, input) =>
    bridge.directLogin(input).catch(failAs(ErrorKind.Auth, "Failed to log in")),
  );
  registerContractHandler(contracts.startBrowserLogin, (_event, input) =>
    bridge
      .startBrowserLogin(input)
      .catch(failAs(ErrorKind.External, "Failed to start browser login")),
  );
  registerContractHandler(contracts.checkLoginSession, (_event, { sessionId }) =>
    bridge
      .checkLoginSession(sessionId)
      .catch(failAs(ErrorKind.External, "Failed to check login session")),
  );
  registerContractHandler(contracts.logout, () => {
    bridge.logout();
    return ok;
  });

  registerContractHandler(contracts.listPendingPairings, async () => ({
    pairings: await bridge.pollPendingPairings(),
  }));
  registerContractHandler(contracts.approvePairing, async (_event, input) => ({
    grant: await bridge
      .approvePairing(input.pairingId, input.verificationCode)
      .catch(failAs(ErrorKind.Validation, "Approval failed")),
  }));
  registerContractHandler(contracts.listGrants, () => ({ grants: bridge.getGrants() }));
  registerContractHandler(contracts.revokeGrant, (_event, { grantId }) => {
    bridge.revokeGrant(grantId);
    return ok;
  });

  registerContractHandler(contracts.connectRelay, async () => {
    await bridge.connectRelay().catch(failAs(ErrorKind.External, "Failed to connect to relay"));
    return ok;
  });
  registerContractHandler(contracts.disconnectRelay, () => {
    bridge.disconnectRelay();
    return ok;
  });

  if (!isEndToEndBuild()) return;
  registerContractHandler(contracts.simulateBrowserLogin, (_event, { email, deviceName }) => {
    const device = { deviceId: randomUUID(), name: deviceName ?? "Desktop Host" };
    const deviceAccessToken = deviceTokenPrefix() + randomUUID();
    return bridge.loginWithDevice({ device, deviceAccessToken }, email);
  });
}
