import { useAtom } from "jotai";
import { memo, type ReactNode, useDeferredValue, useEffect } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dot } from "#ui/kit/dot.tsx";
import { isTypingBesideChat } from "#ui/base/main-content.ts";
import { browserTabAtom } from "#ui/base/state/panels.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface SideAreaProps {
  /** Undefined while it is not known; nothing is shown then, so that no app starts by mistake. */
  isChatProject: boolean | undefined;
  preview: ReactNode;
  /** Takes the place of the preview in a project without code. */
  projectFiles?: ReactNode;
  browser: (props: { onClose: () => void }) => ReactNode;
}

/** Operations of the agent that open a page, in the browser of the panel or in the user's own. */
const opensPage = /^(browser_)?(go_to_url|search|search_google|open_tab)$/;

/** What stands beside the chat: the app or the project's files, or the agent's browser. */
export const SideArea = memo(function SideArea({
  isChatProject,
  preview,
  projectFiles,
  browser,
}: SideAreaProps) {
  const { t } = useTranslator("home");
  const [browserTab, setBrowserTab] = useAtom(browserTabAtom);
  useEffect(() => {
    const stop = ipcClient.events.browser.onAutomation(({ phase, tool }) => {
      if (phase !== "started" || !opensPage.test(tool)) return;
      // This may be the agent of a chat that the user does not see.
      setBrowserTab((tab) => (isTypingBesideChat() && tab !== "shown" ? "behind" : "shown"));
    });
    return () => {
      stop();
      setBrowserTab("closed");
    };
  }, [setBrowserTab]);
  const showsBrowser = browserTab === "shown";
  // The chat is painted first; what stands beside it has to wait for the host anyway.
  const isChatPainted = useDeferredValue(true, false);
  const workspace = isChatProject ? projectFiles : preview;
  return (
    <section className="flex h-full min-w-0 flex-col">
      <header className="flex h-bar shrink-0 items-center gap-1 border-b px-2">
        <Button
          variant="ghost"
          size="sm"
          aria-pressed={!showsBrowser}
          onClick={() => showsBrowser && setBrowserTab("behind")}
        >
          {isChatProject ? t("app.chatPage.files") : t("app.chatPage.app")}
        </Button>
        <Button
          variant="ghost"
          size="sm"
          aria-pressed={showsBrowser}
          onClick={() => setBrowserTab("shown")}
        >
          {t("app.chatPage.browser")}
          {browserTab !== "closed" && (
            <Dot variant="accent" label={t("app.chatPage.browserActive")} />
          )}
        </Button>
        <span className="ml-auto truncate text-small text-3">
          {showsBrowser ? t("app.chatPage.interactiveSession") : t("app.chatPage.workspaceFiles")}
        </span>
      </header>
      <div className="min-h-0 flex-1">
        {showsBrowser
          ? browser({ onClose: () => setBrowserTab("closed") })
          : isChatPainted && isChatProject !== undefined && workspace}
      </div>
    </section>
  );
});
