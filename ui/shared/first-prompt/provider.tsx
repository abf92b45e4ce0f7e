import { useLocation } from "@tanstack/react-router";
import { useAtomValue } from "jotai";
import {
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { getEffectiveDefaultChatMode } from "#bridge/shared/settings-record.ts";
import { useManagerLifecycle } from "#ui/machines/manager-provider.tsx";
import { useDisposeOnPageHide } from "#ui/base/hooks/store-hooks.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { FirstPromptController } from "./controller.ts";
import { AiSetupDialog } from "./setup-panel.tsx";
import { FirstPromptContext } from "./use-first-prompt.ts";
import { useFirstPromptPorts } from "./use-ports.ts";

/** Runs the first-prompt flow of a window. It outlives the home screen, which setup leaves. */
export function FirstPromptProvider({ children }: { children: ReactNode }) {
  const [isDialogOpen, setDialogOpen] = useState(false);
  const controller = useController(setDialogOpen);
  useProviderEvents(controller);
  useTakenUpApp(controller);

  const isHome = useLocation({ select: ({ pathname }) => pathname === "/" });
  if (!isHome && isDialogOpen) setDialogOpen(false);
  useEffect(() => {
    if (isHome) controller.send({ type: "SETUP_DISMISSED" });
  }, [controller, isHome]);

  return (
    <FirstPromptContext value={controller}>
      {children}
      <AiSetupDialog
        open={isDialogOpen}
        onOpenChange={(open) => {
          setDialogOpen(open);
          if (!open) controller.send({ type: "SETUP_DISMISSED" });
        }}
      />
    </FirstPromptContext>
  );
}

function useController(setDialogOpen: (open: boolean) => void): FirstPromptController {
  const ports = useFirstPromptPorts(setDialogOpen);
  const [controller] = useState(() => new FirstPromptController());
  useLayoutEffect(() => controller.setPorts(ports));
  useManagerLifecycle(controller);
  useDisposeOnPageHide(controller);
  return controller;
}

/** Tells the flow whether a provider is set up, and resumes it when the user has set one up. */
function useProviderEvents({ subscribe, getSnapshot, send }: FirstPromptController): void {
  const state = useSyncExternalStore(subscribe, getSnapshot);
  const { settings, loading: areSettingsLoading } = useSettings();
  const providers = useLanguageModelProviders();
  const anySetup = providers.isAnyProviderSetup();
  const isKnown = anySetup || !(providers.isLoading || areSettingsLoading);
  const isModelUsable = providers.isSelectedModelSetup();
  const defaultChatMode = settings ? getEffectiveDefaultChatMode(settings) : undefined;

  useEffect(() => {
    if (state.type === "checkingProviders" && isKnown) send({ type: "PROVIDERS_LOADED", anySetup });
  }, [send, state, isKnown, anySetup]);

  // Somebody who only came to manage their providers has not asked for the prompt to be sent.
  const hadProvider = useRef(anySetup);
  useEffect(() => {
    if (state.type !== "awaitingProviderSetup") {
      hadProvider.current = anySetup;
      return;
    }
    // A key of just any provider is not enough: the prompt would fail for want of a model, and the
    // user would be taken off the page on which they can still add one.
    if (isModelUsable && !hadProvider.current)
      send({ type: "PROVIDER_CONFIGURED", defaultChatMode });
  }, [send, state, anySetup, isModelUsable, defaultChatMode]);
}

/**
 * The next prompt continues in an app whose set-up failed. Once the user has opened or deleted that
 * app, it is for a new one.
 */
function useTakenUpApp({ subscribe, getSnapshot, send }: FirstPromptController): void {
  const state = useSyncExternalStore(subscribe, getSnapshot);
  const failedAppId = state.type === "failedPartial" ? state.appId : null;
  const isOpened = useAtomValue(selectedAppIdAtom) === failedAppId;
  const isListed = useApps().apps.some(({ id }) => id === failedAppId);
  // The list may not have the new app yet.
  const wasListed = useRef(false);
  useEffect(() => {
    const isDeleted = wasListed.current && !isListed;
    wasListed.current = isListed;
    if (failedAppId !== null && (isOpened || isDeleted)) send({ type: "RESET" });
  }, [send, failedAppId, isOpened, isListed]);
}
