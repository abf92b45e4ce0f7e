/*
 * Draws the title bar, the sidebar and the main area around whichever page is passed in, and runs
 * the hooks that must work on all pages. Settings are read once at the top and handed to the zoom,
 * the language and the toasts. Dialogs, toasts and tooltips are placed beside the frame, inside
 * the same theme, deep link and translation providers. Since the layout surrounds the page, its
 * hooks are not tied to the life of a single page.
 */
import { useStore } from "jotai";
import { type ReactNode, useEffect } from "react";
import { useChatEventNotifications } from "#ui/composer/notifications/use-chat-event-notifications.ts";
import { usePlannerReminders } from "#ui/composer/notifications/use-planner-reminders.ts";
import { useUnsavedEditsGuard, useUnseenEditsNotice } from "#ui/files/editor/edit-states.ts";
import { Toaster } from "#ui/kit/toast.tsx";
import { TooltipLayer } from "#ui/kit/tooltip.tsx";
import { usePreviewServices } from "#ui/preview/use-preview-services.ts";
import { useTestServices } from "#ui/recorded-tests/use-test-services.ts";
import { ComposedLinkDialog } from "#ui/shared/composed-link.tsx";
import { ForceCloseDialog } from "#ui/shell/help/force-close-dialog.tsx";
import { ReleaseNotesDialog } from "#ui/shell/help/release-notes-dialog.tsx";
import { useAppBlueprintEvents } from "#ui/shell/listeners/use-app-blueprint-events.ts";
import { usePlanEvents } from "#ui/shell/listeners/use-plan-events.ts";
import { useSettledIntegrations } from "#ui/shell/listeners/use-settled-integrations.ts";
import { useWaitingNotices } from "#ui/shell/listeners/use-waiting-notices.tsx";
import { useZoomShortcuts } from "#ui/shell/listeners/use-zoom-shortcuts.ts";
import { DeepLinkProvider } from "#ui/base/services/deep-links.tsx";
import { ThemeProvider } from "#ui/base/services/theme.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { AppSidebar } from "./app-sidebar.tsx";
import { selectedComponentsAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useSettingsTelemetry } from "#ui/shell/listeners/use-settings-telemetry.ts";
import { useAutomaticChatMode } from "#ui/shell/layout/automatic-chat-mode.ts";
import { TranslatedKit, useInterfaceLanguage } from "#ui/shell/layout/interface-language.tsx";
import { mainContentId } from "#ui/base/main-content.ts";
import { TitleBar } from "./title-bar.tsx";
import { useReopenTabShortcut } from "#ui/shell/layout/use-reopen-tab-shortcut.ts";
import { useRestingCaret } from "#ui/shell/layout/use-resting-caret.ts";
import { useFocusFallback } from "#ui/shell/layout/use-focus-fallback.ts";
import { useKeptFocus } from "#ui/shell/layout/use-kept-focus.ts";
import { usePageZoom } from "#ui/shell/layout/use-page-zoom.ts";

/**
 * Replaces the usual duration of toasts only in test mode. Otherwise the spread adds no
 * `duration`, and the `Toaster` keeps its own.
 */
const testToastDurationMs = 500;

/** The frame of every screen, and what the window does on all of them. */
export function RootLayout({ children }: { children: ReactNode }) {
  // The hooks from here on run in `RootLayout` itself, so they see only the contexts above it. One
  // that needs the context of `ThemeProvider`, `DeepLinkProvider` or `TranslatedKit` has to be
  // called in a component below those.
  const { settings } = useSettings();
  // There may be no settings yet, so this hook and the next must accept `undefined`.
  usePageZoom(settings?.zoomLevel);
  useInterfaceLanguage(settings?.language);
  useAutomaticChatMode();
  useSettingsTelemetry();
  useForgetPickedComponents();
  usePlanEvents();
  useSettledIntegrations();
  useChatEventNotifications();
  usePlannerReminders();
  useWaitingNotices();
  useAppBlueprintEvents();
  useZoomShortcuts();
  useReopenTabShortcut();
  usePreviewServices();
  useTestServices();
  useUnsavedEditsGuard();
  useUnseenEditsNotice();
  useFocusFallback();
  useKeptFocus();
  useRestingCaret();
  return (
    <ThemeProvider>
      <DeepLinkProvider>
        <TranslatedKit>
          <div className="@container flex h-full flex-col bg-frame select-none">
            <TitleBar />
            <div className="flex min-h-0 flex-1">
              <AppSidebar />
              <main
                id={mainContentId}
                className="min-w-0 flex-1 border-t border-l bg-paper select-text"
              >
                {children}
              </main>
            </div>
          </div>
          <ReleaseNotesDialog />
          <ForceCloseDialog />
          <ComposedLinkDialog />
          <Toaster {...(settings?.isTestMode && { duration: testToastDurationMs })} />
          <TooltipLayer />
        </TranslatedKit>
      </DeepLinkProvider>
    </ThemeProvider>
  );
}

/** What the user picked in the preview of one app means nothing in another. */
function useForgetPickedComponents(): void {
  // Works on the store directly, so that a change of app clears the picked components without
  // rendering the whole layout again.
  const store = useStore();
  // The listener runs on a change of the selected app, not when the layout mounts, so what was
  // picked before that stays. The effect returns what `sub` returns, which ends the subscription
  // on unmount.
  useEffect(
    () => store.sub(selectedAppIdAtom, () => store.set(selectedComponentsAtom, [])),
    [store],
  );
}
