/*
 * Draws the two narrow bars that can appear between the address bar and the page: one with sites
 * to open again, one with the elements the agent found. Both fill the same frame, which has a
 * caption, a scrolling middle and a fixed end. They hold no state; the lists and the actions come
 * from the panel.
 */
import { Star } from "lucide-react";
import type { ReactNode } from "react";
import type { MappedElement } from "#bridge/shared/embedded-view.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { BrowserHistoryEntry } from "./history.ts";

/**
 * Only the middle shrinks and scrolls, so the caption and the end stay in view however many
 * children there are.
 */
function Strip({
  caption,
  end,
  children,
}: {
  caption: string;
  end: ReactNode;
  children: ReactNode;
}) {
  return (
    <section
      aria-label={caption}
      className="flex h-bar shrink-0 items-center gap-2 border-b bg-sunken px-3 text-small"
    >
      <span className="shrink-0 font-semibold">{caption}</span>
      <div
        // The strip scrolls, so the keyboard has to reach it.
        tabIndex={0}
        className="flex min-w-0 flex-1 items-center gap-1 overflow-x-auto [scrollbar-width:none]"
      >
        {children}
      </div>
      {end}
    </section>
  );
}

interface RecentSitesProps {
  history: BrowserHistoryEntry[];
  onGo: (url: string) => void;
  onClear: () => void;
}

export function RecentSites({ history, onGo, onClear }: RecentSitesProps) {
  const { t } = useTranslator("home");
  // Split here so that bookmarks come first and are all shown, while the visited pages are cut to
  // five. The five are the newest, as the history is kept in that order.
  const bookmarks = history.filter(({ isBookmarked }) => isBookmarked);
  const visited = history.filter(({ isBookmarked }) => !isBookmarked);
  // Shown even when the list is empty. What is cleared is up to the caller; the panel's history
  // keeps its bookmarks.
  const clear = (
    <Button variant="ghost" size="sm" className="-mr-1" onClick={onClear}>
      {t("browser.clear")}
    </Button>
  );
  return (
    <Strip caption={t("browser.recentSites")} end={clear}>
      {history.length === 0 && (
        <span className="text-3">{t("browser.visitedSitesWillAppearHere")}</span>
      )}
      {[...bookmarks, ...visited.slice(0, 5)].map(({ url, title, isBookmarked }) => (
        <Button key={url} size="sm" onClick={() => onGo(url)}>
          {isBookmarked && <Star />}
          <span className="max-w-xs truncate">{title}</span>
        </Button>
      ))}
    </Strip>
  );
}

/** What the agent's latest reading of the page found. */
export function ElementMap({ elements }: { elements: MappedElement[] }) {
  const { t } = useTranslator("home");
  const note = (
    <span className="max-w-1/3 truncate text-3">
      {t("browser.readPageIndexedInteractiveElements")}
    </span>
  );
  // Shows the first twelve elements at most. One without text goes by its tag: index 0 with the
  // tag "button" reads "[0] button", and its tooltip puts a general phrase in place of the text.
  return (
    <Strip caption={t("browser.tessorinMap")} end={note}>
      {elements.slice(0, 12).map(({ index, tag, text }) => (
        <Tooltip key={index} text={`${tag}: ${text || t("browser.interactiveElement")}`}>
          <Badge variant="line">
            <b className="font-semibold text-1">[{index}]</b>
            <span className="max-w-thumb-md truncate">{text || tag}</span>
          </Badge>
        </Tooltip>
      ))}
    </Strip>
  );
}
