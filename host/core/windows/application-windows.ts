/*
 * Builds the product windows and wires them to deep links, crash reports, the lifecycle log and
 * the menu. The link handler and the log are made first but need the product windows, so they
 * reach them through functions that run later; calling one of these before product is assigned
 * would throw. Deep links and crash notices each go through a readiness gate of their own, while
 * page events go straight to the crash diagnostics.
 */
import { configureTrustedRenderer } from "#bridge/host/trust-policy.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { Shell, ShellWindow } from "#host/desktop/types.ts";
import { buildMode } from "../build-mode.ts";
import { createDeepLinkHandler } from "../deep-links.ts";
import { createLifecycleLog, type LifecycleLog } from "../lifecycle-log.ts";
import { createLogger } from "../logging.ts";
import type { CrashDiagnostics } from "../crash/crash-diagnostics.ts";
import { notBuiltYet } from "../not-built-yet.ts";
import { promptKeychainUnlockOnce } from "../settings/index.ts";
import { applicationMenu } from "./application-menu.ts";
import { ProductWindows } from "./product-windows.ts";
import {
  createReadinessQueue,
  type ReadinessQueue,
  WindowReadinessGate,
} from "./readiness-gate.ts";
import { setWindowInfrastructure } from "./window-infrastructure.ts";

const logger = createLogger("main");

export interface ApplicationWindows {
  product: ProductWindows;
  /** Holds links until the main window's page is ready. */
  deepLinks: ReadinessQueue<string>;
  log: LifecycleLog;
}

/** Ties the product windows to everything that follows them. */
export function createApplicationWindows(
  shell: Shell,
  crash: CrashDiagnostics,
): ApplicationWindows {
  const development = buildMode() === "development";
  const handleDeepLink = createDeepLinkHandler({
    mainWindow: () => product.mainWindow,
    showErrorBox: (title, text) => void shell.dialogs.error(title, text),
    finishConnectionFlowReturn: async () => notBuiltYet("Connecting an account"),
    saveNeonTokens: () => notBuiltYet("Connecting an account"),
    listSupabaseOrganizationsForToken: async () => notBuiltYet("Connecting an account"),
    completeDeepLinkLogin: async () => notBuiltYet("Pairing a phone"),
  });
  // A link that fails is logged and shown to the user here, because the queue gets no promise back
  // and could not report the failure itself.
  const deepLinks = createReadinessQueue<string>((link) => {
    handleDeepLink(link).catch((error: unknown) => {
      logger.error("Failed to follow a deep link:", error);
      return shell.dialogs.error("This link could not be followed", errorMessage(error));
    });
  });
  const log = createLifecycleLog({
    windows: () => shell.windows(),
    // Read afresh on each call, so an entry describes the windows as they are then; the id is null
    // while there is no main window.
    state: () => ({
      isAppQuitting: product.isAppQuitting,
      hasCreatedInitialWindow: product.hasCreatedInitialWindow,
      mainWindowId: product.mainWindow?.id ?? null,
      productWindowCount: product.count,
    }),
  });
  // The type is written out because the initializer refers to crashNotice itself, which TypeScript
  // cannot infer. The target is looked up when the gate opens, and without one no notice is
  // delivered.
  const crashNotice: WindowReadinessGate<ShellWindow> = new WindowReadinessGate({
    markReady: () => {
      const window = crashNotice.getTarget();
      if (window) void crash.deliverCrashNotice(window);
    },
    markNotReady() {},
  });
  const product = new ProductWindows({
    shell,
    registry: windowRegistry,
    deepLinks: new WindowReadinessGate(deepLinks),
    crashNotice,
    development,
    makerSiteOrigins: [],
    configureTrustedRenderer,
    log,
    onPageLoaded: () => void crash.collectNativeCrashDumps(),
    onWindowReady: (window) => {
      crash.reportPageCrash(window);
      promptKeychainUnlockOnce();
    },
    onPageGone: (details) => crash.recordPageCrash(details),
  });
  // Until this has run, a request to open an entity in a new window is refused with a precondition
  // error.
  setWindowInfrastructure(product);
  shell.setMenu(applicationMenu({ development }));
  return { product, deepLinks, log };
}
