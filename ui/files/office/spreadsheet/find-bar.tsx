/*
 * Draws the find-and-replace bar of a spreadsheet session and steps the selection through the
 * cells that match. The typed text, the replacement and the position among the matches are local
 * state, while the session holds whether the bar is open. Matches are worked out again when the
 * grid, its values or the text change, but the selection moves only through goTo, which typing,
 * Enter and the arrow buttons call.
 */
import { ChevronDown, ChevronUp, X } from "lucide-react";
import { type KeyboardEvent, useMemo, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Toolbar, ToolbarGroup } from "../toolbar.tsx";
import { replaceAll } from "./commands.ts";
import { findCells } from "./grid-operations.ts";
import { handleSaveKey } from "./keys.ts";
import type { SessionProps } from "./session.ts";

/** Moves the selection only when the user searches or steps, never because a cell was edited. */
export function FindBar({ session }: SessionProps) {
  const { t } = useTranslator("home");
  const [text, setText] = useState("");
  const [replacement, setReplacement] = useState("");
  const [index, setIndex] = useState(0);
  const { grid, values } = session;
  const { isFindOpen } = session.state;
  // An empty text is searched for while the bar is closed, so edits to cells do not repeat the
  // last search. This hook has to stay above the early return, since React needs the same hooks on
  // every render.
  const matches = useMemo(
    () => findCells(grid, values, isFindOpen ? text : ""),
    [grid, values, text, isFindOpen],
  );
  if (!isFindOpen) return null;

  function goTo(wanted: number, among = matches) {
    // Wraps at both ends: with 3 matches, -1 gives 2 and 3 gives 0. With no matches the remainder
    // is NaN, which becomes 0, and nothing is selected.
    const next = (wanted + among.length) % among.length || 0;
    setIndex(next);
    if (among[next]) session.select(among[next]);
  }
  function close() {
    session.set({ isFindOpen: false });
    session.focusGrid();
  }
  function handleKey(event: KeyboardEvent) {
    if (event.key === "Escape") close();
    handleSaveKey(session, event);
  }
  // An edit can shorten the list without touching the index, so the counter takes a remainder too:
  // index 4 of 3 matches is shown as 2/3.
  const isEmpty = matches.length === 0;
  return (
    <Toolbar>
      <ToolbarGroup className="flex-wrap">
        <TextField
          autoFocus
          aria-label={t("files.office.find")}
          placeholder={t("files.office.find")}
          className="mr-1 w-xs"
          value={text}
          onKeyDown={(event) => {
            if (event.key === "Enter") goTo(index + (event.shiftKey ? -1 : 1));
            handleKey(event);
          }}
          onValueChange={(value) => {
            setText(value);
            // The new text is not in state until the next render, so matches still belongs to the
            // old one and the search is run here directly.
            goTo(0, findCells(grid, values, value));
          }}
        />
        <TextField
          aria-label={t("files.office.replaceWith")}
          placeholder={t("files.office.replaceWith")}
          className="w-xs"
          value={replacement}
          onKeyDown={handleKey}
          onValueChange={(value) => setReplacement(value)}
        />
        <span className="px-2 text-small text-3 tabular-nums">
          {isEmpty ? 0 : (index % matches.length) + 1}/{matches.length}
        </span>
        <IconButton
          size="sm"
          label={t("files.office.previousMatch")}
          disabled={isEmpty}
          onClick={() => goTo(index - 1)}
        >
          <ChevronUp />
        </IconButton>
        <IconButton
          size="sm"
          label={t("files.office.nextMatch")}
          disabled={isEmpty}
          onClick={() => goTo(index + 1)}
        >
          <ChevronDown />
        </IconButton>
        <Button
          size="sm"
          disabled={text === ""}
          onClick={() => replaceAll(session, text, replacement)}
        >
          {t("files.office.replaceAll")}
        </Button>
        <IconButton size="sm" label={t("common:close")} className="ml-auto" onClick={close}>
          <X />
        </IconButton>
      </ToolbarGroup>
    </Toolbar>
  );
}
