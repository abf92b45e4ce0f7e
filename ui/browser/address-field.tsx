/*
 * Renders the address box of the browser panel, with its bookmark star and a list of matching
 * sites. What is shown comes from two sources: the text being typed, and the page's own address
 * whenever nothing is being typed. The suggestions are worked out anew on each render from that
 * text and the history, and the highlight is an index into them. Enter or a click on a row resets
 * the field and hands the target to the parent, which does the navigating.
 */
import { Globe, History, Star } from "lucide-react";
import { type KeyboardEvent, type Ref, useId, useState } from "react";
import { clamp } from "#bridge/shared/clamp.ts";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { menuHint, menuPopup, menuRow } from "#ui/kit/menu-look.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { isBrowserAddress } from "./addresses.ts";
import { type BrowserHistoryEntry, suggestSites } from "./history.ts";

interface AddressFieldProps {
  ref: Ref<HTMLInputElement>;
  address: string;
  history: BrowserHistoryEntry[];
  onGo: (text: string) => void;
  onToggleBookmark: (url: string) => void;
}

/** The suggestions take the width of the nearest positioned ancestor: the field alone is too narrow. */
export function AddressField({ ref, address, history, onGo, onToggleBookmark }: AddressFieldProps) {
  const { t } = useTranslator("home");
  // What the user is typing stays, whatever the page does meanwhile.
  const [typed, setTyped] = useState<string | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  // Null means that no arrow key was used since the last edit, so the default highlight applies.
  const [chosen, setChosen] = useState<number | null>(null);
  const listId = useId();
  // Null and an empty string differ here: a field that was emptied stays empty instead of showing
  // the address again.
  const text = typed ?? address;
  // Looks at the page that is open, not at the typed text, since the star toggles that page too.
  const isBookmarked = history.some((site) => site.url === address && site.isBookmarked);
  const suggestions = isOpen ? suggestSites(text, history) : [];
  // A whole address leads to its own page, not to another one of the same site.
  const highlight = chosen ?? (isBrowserAddress(text) ? -1 : 0);

  // Also runs on blur, so unsent typing is dropped and the page's address comes back. The rows
  // cancel their mousedown for this reason: otherwise the blur would remove the list before the
  // click arrived.
  function close() {
    setTyped(null);
    setIsOpen(false);
    setChosen(null);
  }

  // Blank text closes the list but goes nowhere.
  function go(target: string) {
    close();
    if (target.trim()) onGo(target);
  }

  function onKeyDown(event: KeyboardEvent) {
    // With a highlight of -1, or with the list closed, there is no such suggestion, and the text
    // itself is the target.
    if (event.key === "Enter") go(suggestions[highlight]?.url ?? text);
    else if (event.key === "Escape") setIsOpen(false);
    else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      // Otherwise the caret would jump to the start or end of the text.
      event.preventDefault();
      const step = event.key === "ArrowDown" ? 1 : -1;
      // Stops at both ends instead of wrapping: with two suggestions, 0 goes to 1 and stays there.
      // From -1, either arrow leads to 0. The inner maximum keeps the upper bound at 0 when the
      // list is empty.
      setChosen(clamp(highlight + step, 0, Math.max(0, suggestions.length - 1)));
    }
  }

  return (
    <div className="min-w-0 flex-1">
      <TextField
        ref={ref}
        edge="quiet"
        role="combobox"
        aria-label={t("browser.browserAddress")}
        aria-expanded={suggestions.length > 0}
        aria-controls={listId}
        aria-activedescendant={suggestions[highlight] && `${listId}-${highlight}`}
        placeholder={t("browser.searchOrEnterAddress")}
        autoComplete="off"
        spellCheck={false}
        className="pr-0.5"
        value={text}
        onValueChange={(value) => {
          setTyped(value);
          setIsOpen(true);
          // The list changes with the text, so an index into the former one would point at another
          // site.
          setChosen(null);
        }}
        onFocus={({ currentTarget }) => {
          // The first key then replaces the whole address.
          currentTarget.select();
          setIsOpen(true);
        }}
        onBlur={close}
        onKeyDown={onKeyDown}
        trailing={
          <IconButton
            size="sm"
            label={isBookmarked ? t("browser.removeBookmark") : t("browser.bookmarkPage")}
            onClick={() => onToggleBookmark(address)}
          >
            <Star className={cn(isBookmarked && "fill-current")} />
          </IconButton>
        }
      />
      {suggestions.length > 0 && (
        <div
          id={listId}
          role="listbox"
          aria-label={t("browser.suggestedSites")}
          className={cn(menuPopup, "absolute inset-x-2 top-full z-10")}
        >
          {suggestions.map(({ url, title, visitedAt, isBookmarked: isKept }, index) => (
            <button
              key={url}
              id={`${listId}-${index}`}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={index === highlight}
              data-highlighted={index === highlight || undefined}
              className={cn(menuRow, "w-full text-left hover:bg-hover")}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => go(url)}
            >
              <span className="shrink-0 text-2">
                {isKept ? <Star /> : visitedAt > 0 ? <History /> : <Globe />}
              </span>
              <span className="max-w-1/2 shrink-0 truncate">{title}</span>
              <span className={cn(menuHint, "truncate")}>{url}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
