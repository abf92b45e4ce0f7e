/*
 * Lays out the browser panel: a header with the state, a bar for navigation, optional strips for
 * recent sites and mapped elements, the page itself and a status line. The session hook owns the
 * connection and the current address, and gets the history's `record` so that visits are noted.
 * Every way to open an address from here runs through `go`, which also hands the keyboard to the
 * page. In return, `takesKey` lets a few shortcuts lead back out of it.
 */
import {
  ArrowLeft,
  ArrowRight,
  EllipsisVertical,
  History,
  House,
  RotateCw,
  ShieldCheck,
  X,
} from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { AddressField } from "./address-field.tsx";
import { useBrowserHistory } from "./history.ts";
import { PageArea } from "./page-area.tsx";
import { ElementMap, RecentSites } from "./strips.tsx";
import { useBrowserSession } from "./use-browser-session.ts";

/**
 * The types are sent as browser actions as they stand, so `as const` has to keep them literal.
 */
const navigationButtons = [
  { type: "back", label: phrase("common:back"), Icon: ArrowLeft },
  { type: "forward", label: phrase("home:browser.forward"), Icon: ArrowRight },
  { type: "reload", label: phrase("home:browser.reload"), Icon: RotateCw },
] as const;

/**
 * The page takes its keys through a textarea. Until there is one, the area itself holds the focus,
 * which its `tabIndex` of -1 allows.
 */
const focusPage = (area: HTMLElement | null) => (area?.querySelector("textarea") ?? area)?.focus();

/** The page in which the agent works, and in which the user can take over at any time. */
export function LiveBrowserPanel({ onClose }: { onClose: () => void }) {
  const { t } = useTranslator("home");
  const history = useBrowserHistory();
  const browser = useBrowserSession(history.record);
  const { session, isAutomating, elements } = browser;
  // Before there is a session, the panel counts as loading until a status is there to show
  // instead.
  const isLoading = session ? session.loading : !browser.status;
  const [showsRecentSites, setShowsRecentSites] = useState(false);
  const addressRef = useRef<HTMLInputElement>(null);
  const pageRef = useRef<HTMLDivElement>(null);

  // The effect depends on the id alone, so a new title or loading state of the same session
  // doesn't run it again.
  const sessionId = session?.sessionId;
  // Effects of children run first, so `PageArea` has mounted its surface by now and the focus can
  // move on from the area to it. If the user has gone elsewhere meanwhile, the focus stays there.
  useEffect(() => {
    // The focus was asked for while the browser started.
    if (sessionId && document.activeElement === pageRef.current) focusPage(pageRef.current);
  }, [sessionId]);

  // Serves the address field, the home button and the recent sites. It doesn't wait for the
  // navigation, so the focus moves at once, even while the browser is still starting.
  function go(text: string) {
    void browser.go(text);
    // Else a password for the page that comes would be typed as an address, and sent to a search engine.
    focusPage(pageRef.current);
  }

  // Tab stays inside the page, so the keyboard needs a way out.
  function takesKey(event: KeyboardEvent): boolean {
    const { key, ctrlKey, metaKey } = event;
    // Ctrl and Cmd both count, on every platform.
    const isCommand = (letter: string) => (ctrlKey || metaKey) && shortcutKey(event) === letter;
    // Focusing the address also selects it, so the user can type a new one right away.
    if (key === "F6" || isCommand("l")) addressRef.current?.focus();
    else if (key === "F5" || isCommand("r")) void browser.run({ type: "reload" });
    else return false;
    // True keeps the key from the page, which would otherwise act on it as well.
    return true;
  }

  return (
    <div className="flex h-full min-w-0 flex-col">
      <header className="flex shrink-0 items-center gap-2 border-b py-1 pr-2 pl-3">
        <div className="min-w-0 flex-1">
          <h2 className="font-semibold">{t("browser.liveBrowser")}</h2>
          <p className="flex items-center gap-1 text-micro text-3 icon-12">
            <ShieldCheck />
            {t("browser.manualControlStaysAvailable")}
          </p>
        </div>
        <Badge variant={isAutomating ? "ask" : "plain"}>
          {(isAutomating || isLoading) && <Spinner />}
          {isAutomating
            ? t("browser.automating")
            : isLoading
              ? t("browser.loading")
              : t("common:ready")}
        </Badge>
        <IconButton
          label={t("browser.closeBrowserPanel")}
          onClick={() => void browser.close().then(onClose)}
        >
          <X />
        </IconButton>
      </header>

      <div className="relative flex h-bar shrink-0 items-center gap-1 border-b px-2">
        {navigationButtons.map(({ type, label, Icon }) => (
          <IconButton key={type} label={t(label)} onClick={() => void browser.run({ type })}>
            <Icon />
          </IconButton>
        ))}
        <IconButton label={t("browser.home")} onClick={() => go(browser.homePage)}>
          <House />
        </IconButton>
        <AddressField
          ref={addressRef}
          address={browser.address}
          history={history.entries}
          onGo={go}
          onToggleBookmark={history.toggleBookmark}
        />
        <IconButton
          label={t("browser.websiteHistory")}
          pressed={showsRecentSites}
          onClick={() => setShowsRecentSites(!showsRecentSites)}
        >
          <History />
        </IconButton>
        <IconButton label={t("browser.browserMenu")} disabled>
          <EllipsisVertical />
        </IconButton>
      </div>

      {showsRecentSites && (
        <RecentSites history={history.entries} onGo={go} onClear={history.clear} />
      )}
      {elements.length > 0 && <ElementMap elements={elements} />}

      <div
        ref={pageRef}
        tabIndex={-1}
        className="relative flex min-h-0 flex-1 items-center justify-center bg-sunken outline-none"
      >
        {session ? (
          <PageArea sessionId={session.sessionId} takesKey={takesKey} onEnd={browser.reopen} />
        ) : (
          <p className="text-2">{t("browser.openingYourInteractiveBrowser")}</p>
        )}
      </div>

      <footer className="flex h-control shrink-0 items-center justify-between gap-4 border-t px-3 text-small text-3">
        <span role="status" className="truncate">
          {browser.status && t(browser.status)}
        </span>
        <span className="max-w-1/2 shrink-0 truncate">
          {session?.title || t("browser.browser")}
        </span>
      </footer>
    </div>
  );
}
