/*
 * Builds the objects that surround the product windows and hands them to a single
 * `ProductWindows`. They refer to each other in a circle: the link handler and the log reach
 * `product` through closures, although it is created after them, so none of those closures may run
 * before it exists. A link enters through `deepLinks`, waits there for readiness, and then goes to
 * the handler; a failure ends in the log and an error box. The call also installs the window
 * infrastructure and the application menu, so it does more than return objects.
 */
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { Shell, ShellWindow } from "#host/desktop/types.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { type AccountLinks, createDeepLinkHandler } from "#host/core/deep-links.ts";
import { createLifecycleLog, type LifecycleLog } from "#host/core/lifecycle-log.ts";
import { createLogger } from "#host/base/logging.ts";
import type { CrashDiagnostics } from "#host/core/crash/crash-diagnostics.ts";
import { makerSiteOrigins } from "#host/core/service-addresses.ts";
import { promptKeychainUnlockOnce } from "#host/core/settings/index.ts";
import { applicationMenu } from "#host/core/windows/application-menu.ts";
import { ProductWindows } from "#host/core/windows/product-windows.ts";
import {
  createReadinessQueue,
  type ReadinessQueue,
  WindowReadinessGate,
} from "#host/core/windows/readiness-gate.ts";
import { setWindowInfrastructure } from "#host/core/windows/window-infrastructure.ts";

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
  accountLinks: AccountLinks,
): ApplicationWindows {
  const development = buildMode() === "development";
  const handleDeepLink = createDeepLinkHandler({
    // Looked up at each call, so a replaced main window is found. Calling it before `product` is
    // initialized further down would throw a ReferenceError.
    mainWindow: () => product.mainWindow,
    showErrorBox: (title, text) => void shell.dialogs.error(title, text),
    showQuestion: (window, question) => shell.dialogs.message(window, question),
    ...accountLinks,
  });
  const deepLinks = createReadinessQueue<string>((link) => {
    // The rejection is handled here because the queue's callback returns nothing that could be
    // awaited. The log gets the whole error, the user only its message.
    handleDeepLink(link).catch((error: unknown) => {
      logger.error("Failed to follow a deep link:", error);
      return shell.dialogs.error("This link could not be followed", errorMessage(error));
    });
  });
  const log = createLifecycleLog({
    windows: () => shell.windows(),
    // A function rather than a snapshot, so that the log can read the values of the moment.
    state: () => ({
      isAppQuitting: product.isAppQuitting,
      hasCreatedInitialWindow: product.hasCreatedInitialWindow,
      mainWindowId: product.mainWindow?.id ?? null,
      productWindowCount: product.count,
    }),
  });
  // The type is written out because the initializer mentions the constant itself, which would make
  // inference circular.
  const crashNotice: WindowReadinessGate<ShellWindow> = new WindowReadinessGate({
    markReady: () => {
      // The target is asked for only now, and without one no notice is delivered.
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
    makerSiteOrigins: makerSiteOrigins(),
    log,
    onPageLoaded: () => void crash.collectNativeCrashDumps(),
    onWindowReady: (window) => {
      crash.reportPageCrash(window);
      promptKeychainUnlockOnce();
    },
    onPageGone: (details) => crash.recordPageCrash(details),
  });
  setWindowInfrastructure(product);
  shell.setMenu(applicationMenu({ development }));
  return { product, deepLinks, log };
}
