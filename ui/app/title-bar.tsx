/*
 * Draws the bar at the top of the window and connects the chat tabs to the services they ask
 * about. The bar hands the tab strip a few callbacks that reach into the chat streams, the preview
 * frames and the store. The app button looks up the selected id in the list of apps and leads to
 * the details of the app it finds. Platform and kind of window decide what stands at the two ends
 * of the bar.
 */
import { useNavigate } from "@tanstack/react-router";
import { useAtomValue, useStore } from "jotai";
import { cn } from "#ui/kit/cn.ts";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { Logo } from "#ui/kit/logo/logo.tsx";
import { readWholeDraft } from "#ui/shared/drafts.ts";
import { usePreviewIframeManager } from "#ui/shared/preview/frame/provider.ts";
import { clearCommitDialogStateAtom } from "#ui/shared/versions/commit/dialog-state.ts";
import { ChatTabStrip } from "#ui/shell/chat-tabs/strip.tsx";
import { isFramelessWindow } from "#ui/kit/platform.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useSystemPlatform } from "#ui/base/data/use-system-platform.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { WindowControls } from "#ui/shell/layout/window-controls.tsx";

/** The selected app, the chat tabs and, where the system renders none, the window's buttons. */
export function TitleBar() {
  // Undefined until the platform is known, which the condition for the buttons below has to allow
  // for.
  const { data: platform } = useSystemPlatform();
  const chatStreams = useChatStreamManager();
  const previewFrames = usePreviewIframeManager();
  // The store itself rather than a subscribed value: the callbacks read and write it when they are
  // called, so typing in a draft does not render the bar again.
  const store = useStore();
  const isFrameless = isFramelessWindow();
  // While the platform is unknown this is false, so a frameless window on a Mac shows no buttons
  // that vanish a moment later. With "win32" it is true, with "darwin" false, and then the spacer
  // is drawn instead.
  const hasControls = isFrameless && platform !== undefined && platform !== "darwin";
  return (
    <header className={cn("flex h-bar shrink-0 items-end", isFrameless && "[app-region:drag]")}>
      {/* There the system draws its three buttons into the page. */}
      {isFrameless && !hasControls && <div className="mr-6 w-12 shrink-0" />}
      <AppButton />
      <ChatTabStrip
        services={{
          previewFrames,
          // Attachments alone count: a draft that has text but no attachments gives false.
          hasPendingAttachments: (chatId) => readWholeDraft(store, chatId).attachments.length > 0,
          // The atom is set without a value, so it acts as a command and not as a state to be
          // replaced.
          clearCommitDialogState: () => store.set(clearCommitDialogStateAtom),
          chatStreams: {
            isActive: (chatId) => chatStreams.getIsStreaming(chatId),
            subscribeKey: (chatId, listener) => chatStreams.ensure(chatId).subscribe(listener),
            subscribeStreamFinished: (listener) => chatStreams.subscribeStreamFinished(listener),
          },
        }}
      />
      {hasControls && <WindowControls />}
    </header>
  );
}

function AppButton() {
  const { t } = useTranslator("home");
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  // Undefined when nothing is selected, and also when the selected id is not in the list. In both
  // cases the button is disabled and shows the product's name in place of an app's.
  const app = useApps().apps.find(({ id }) => id === selectedAppId);
  const navigate = useNavigate();
  // Used twice, as the tooltip and as part of the accessible name, so both tell the same state.
  const label = app ? t("app.manageApp", { name: app.name }) : t("app.noAppSelected");
  return (
    <Tooltip text={label}>
      <button
        type="button"
        // Holds the visible words, by which voice control finds the button.
        aria-label={app ? t("app.manageStudio", { label }) : `Morvint Studio: ${label}`}
        disabled={!app}
        data-testid="title-bar-app-name-button"
        data-app-name={app?.name ?? ""}
        data-app-path={app?.path ?? ""}
        onClick={() => app && void navigate({ to: "/app-details", search: { appId: app.id } })}
        className="flex h-full w-sidebar-narrow shrink-0 items-center gap-2 pt-1 pr-2 pl-3 -outline-offset-2 [app-region:no-drag] disabled:text-3 @wide:w-sidebar"
      >
        <Logo />
        {/* Beside a long name the second word wraps out of view. */}
        {/* Not translated: the name of the product. */}
        <span className="flex h-[1lh] min-w-0 flex-wrap gap-x-1 overflow-hidden">
          <b className="own-direction max-w-full truncate font-semibold">
            {app?.name ?? "Morvint"}
          </b>{" "}
          <span className="hidden text-3 @wide:inline">Studio</span>
        </span>
      </button>
    </Tooltip>
  );
}
