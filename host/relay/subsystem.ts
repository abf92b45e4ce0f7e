import { morvintEvents } from "#bridge/contracts/morvint.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import {
  missionApprovalEvents,
  type MissionApprovalRequest,
} from "#host/agent/missions/approvals.ts";
import { buildMode } from "#host/base/build-mode.ts";
import type { DeepLinkLogin } from "#host/core/deep-links.ts";
import { backgroundArgument } from "#host/core/shutdown.ts";
import type { Shell } from "#host/desktop/types.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { BackgroundHost } from "./background-host.ts";
import { MobileHostBridge } from "./bridge.ts";
import { LocalEngine } from "./engine/local-engine.ts";
import { registerMobileRemoteHandlers } from "./handlers.ts";
import { KeyStore } from "./identity/key-store.ts";
import { PhoneLink } from "./phone-link.ts";
import { RelayClient } from "./transport/relay-client.ts";

/** Lets paired phones drive this machine, through a relay that sees only encrypted messages. */
export function createRelaySubsystem(services: { shell(): Shell }) {
  const keyStore = new KeyStore();
  const relay = new RelayClient(keyStore);
  const bridge = new MobileHostBridge(keyStore, relay);
  const engine = new LocalEngine(keyStore);
  const phones = new PhoneLink(keyStore, relay, engine);
  let background: BackgroundHost | undefined;

  const forwardApproval = (approval: MissionApprovalRequest) =>
    void phones.broadcastApprovalPending(approval);
  relay.on("data", (frame) => void phones.handleInboundFrame(frame));
  relay.on("ready", () => phones.sendHeldApprovals());
  bridge.on("pairing-requested", (pairing) =>
    broadcastToWindows(morvintEvents.pairingRequested.channel, pairing),
  );
  bridge.on("status-changed", (status) => {
    void background?.sync(status);
    broadcastToWindows(morvintEvents.statusChanged.channel, status);
    publishInvalidations([{ family: "morvint-bridge" }]);
  });

  const subsystem: Subsystem = {
    registerHandlers: () => registerMobileRemoteHandlers(bridge),
    start() {
      missionApprovalEvents.on("approval_pending", forwardApproval);
      if (keyStore.isEnrolled()) relay.connectInBackground();
    },
    dispose() {
      missionApprovalEvents.off("approval_pending", forwardApproval);
      background?.stop();
      bridge.dispose();
      engine.dispose();
    },
  };

  return {
    ...subsystem,
    completeDeepLinkLogin: async (login: DeepLinkLogin) => bridge.completeDeepLinkLogin(login),
    background: {
      start(openStudio: () => void): void {
        background = new BackgroundHost(services.shell(), openStudio);
        const enrolled = keyStore.isEnrolled();
        void background.sync({ enrolled, isRelayConnected: relay.isConnected() });
      },
      isActive: () => background?.isActive() ?? false,
      /** Whether a launch with these arguments opens no window. */
      isHiddenLaunch: (args: string[]) =>
        args.includes(backgroundArgument) && buildMode() !== "test" && keyStore.isEnrolled(),
    },
  };
}
