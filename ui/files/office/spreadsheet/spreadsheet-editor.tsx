/*
 * Draws the whole workbook editor around one session object, which holds the sheets, the position
 * and the selected range. Controls change nothing themselves: they call the session, or a command
 * that is given the session. The editor component subscribes to the session and renders again when
 * its state changes, and the parts below it are handed the session itself. The only state kept
 * here is the text in the field for adding rows.
 */
import { Plus, Search } from "lucide-react";
import { type MouseEvent, useRef, useState, useSyncExternalStore } from "react";
import { clamp } from "#bridge/shared/clamp.ts";
import { Button } from "#ui/kit/button.tsx";
import { CountField } from "#ui/kit/count-field.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { cellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { shownText } from "#bridge/shared/office/formula/cell-values.ts";
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import { formatOfSum } from "#bridge/shared/office/formula/result-format.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import {
  HistoryControls,
  SaveControls,
  type SavedFileProps,
  Toolbar,
  ToolbarGroup,
} from "../toolbar.tsx";
import { useFirstFocus } from "../../use-first-focus.ts";
import { appendColumn, appendRows } from "./commands.ts";
import { EditField } from "./edit-field.tsx";
import { FindBar } from "./find-bar.tsx";
import { FormatControls } from "./format-controls.tsx";
import { aggregate, commonFormat } from "./grid-operations.ts";
import { formatFigure } from "./number-formats.ts";
import type { SessionProps } from "./session.ts";
import { SheetGrid } from "./sheet-grid.tsx";
import { SheetTabs } from "./sheet-tabs.tsx";

export function SpreadsheetEditor({ session, ...file }: SessionProps & SavedFileProps) {
  const { t } = useTranslator("home");
  const { options } = session;
  const root = useRef<HTMLDivElement>(null);
  // React compares session.state by identity after each notification, so a change has to put a new
  // object there; one that is altered in place would not be drawn. The position, grid and range
  // are read from the session during the render, so they too show only as of the last state
  // change.
  const { history, isFindOpen } = useSyncExternalStore(session.subscribe, () => session.state);
  // Both arguments are callbacks, so the workbook is walked only when the hook asks. The first
  // holds only if every cell of every sheet has an empty text; a single filled cell on a later
  // sheet makes it false.
  useFirstFocus(
    () => session.workbook.every(({ grid }) => grid.flat().every(({ text }) => text === "")),
    () => session.focusGrid(),
  );
  // Who has used a button types on in the cell. The grid of another sheet is there a moment later.
  const typeOn = ({ detail: presses }: MouseEvent) =>
    presses > 0 &&
    queueMicrotask(() => {
      // A click made with the keyboard has a detail of 0 and never gets here, so Enter or Space on
      // a button leaves the focus on it. The focus is read now and not at the click, since the
      // handlers of the click may have moved it: a text field that took it is neither a button nor
      // the body and keeps it.
      const { activeElement: focused } = document;
      // React passes clicks up through portals too, so the click may come from a dialog whose
      // buttons lie outside this element in the DOM. Those keep their focus.
      const isButton = focused?.matches("button") && root.current?.contains(focused);
      // The body is the active element when nothing has the focus, for instance after the focused
      // button was removed.
      if (isButton || focused === document.body) session.focusGrid();
    });
  return (
    <div
      ref={root}
      className="flex h-full min-w-0 flex-col overflow-y-auto bg-paper"
      onClick={typeOn}
    >
      <Toolbar>
        <HistoryControls history={history} onTravel={(step) => session.travel(step)} />
        {options.allowFormatting && <FormatControls session={session} />}
        <ToolbarGroup>
          <Button size="sm" variant="ghost" onClick={() => appendRows(session, 1)}>
            <Plus />
            {t("files.office.row")}
          </Button>
          <Button size="sm" variant="ghost" onClick={() => appendColumn(session)}>
            <Plus />
            {t("files.office.column")}
          </Button>
          <IconButton
            size="sm"
            label={t("files.office.findReplaceCtrlF")}
            pressed={isFindOpen}
            onClick={() => session.set({ isFindOpen: !isFindOpen })}
          >
            <Search />
          </IconButton>
        </ToolbarGroup>
        <SaveControls session={session} {...file} />
      </Toolbar>
      <div className="flex shrink-0 border-b">
        <output
          aria-label={t("files.office.address")}
          className="min-w-tall border-r px-1.5 py-1 text-center text-small text-2"
        >
          {cellAddress(session.position)}
        </output>
        <EditField
          session={session}
          field="bar"
          ref={session.attachBar}
          aria-label={t("files.office.formula")}
          className="min-w-0 flex-1 font-mono"
          onFocus={() => session.edit(undefined, "bar")}
        />
      </div>
      <FindBar session={session} />
      {/* Not the id of the sheet: that changes when the file is read again. */}
      <SheetGrid key={session.state.activeIndex} session={session} />
      <AddRows session={session} />
      <div className="flex min-h-form shrink-0 items-center gap-3 border-t px-2">
        {options.allowMultipleSheets && <SheetTabs session={session} />}
        <SelectionFigures session={session} />
      </div>
    </div>
  );
}

/**
 * Lists what aggregate computes for the selected range, in the number format that the cells share.
 * The names COUNT and SUM have to match the keys that aggregate returns.
 */
function SelectionFigures({ session: { grid, values, range } }: SessionProps) {
  const format = commonFormat(grid, values, range);
  // The sum of dates is none.
  const plainFigures = formatKind(format) === "date" ? ["COUNT", "SUM"] : ["COUNT"];
  // With the format "currency" only COUNT is plain, and SUM takes the format from formatOfSum, or
  // "currency" if that gives none. With "date" both COUNT and SUM are plain, while other figures
  // are shown as dates. Without a common format all are plain.
  const textOf = (label: string, figure: number) => {
    if (!format || plainFigures.includes(label)) return formatFigure(figure);
    const numberFormat = (label === "SUM" && formatOfSum(format)) || format;
    // shownText formats a cell, so an empty one that has only the number format stands in, and the
    // figure goes along as its value.
    return shownText({ text: "", style: { numberFormat } }, figure);
  };
  return (
    <div className="ml-auto flex flex-wrap justify-end gap-x-3 text-micro whitespace-nowrap text-2">
      {Object.entries(aggregate(values, range)).map(([label, figure]) => (
        <span key={label}>
          {label}: {textOf(label, figure)}
        </span>
      ))}
    </div>
  );
}

/**
 * The field keeps the raw text, so it can be empty or half typed while the button still has a
 * usable count.
 */
function AddRows({ session }: SessionProps) {
  const { t } = useTranslator("home");
  const [text, setText] = useState("100");
  const typed = Number.parseInt(text, 10);
  // An empty field counts as 100, "0" as 1, "12abc" as 12 and "5000" as 1000. The field goes on
  // showing what was typed.
  const count = Number.isNaN(typed) ? 100 : clamp(typed, 1, 1000);
  return (
    <div className="flex h-form shrink-0 items-center gap-2 border-t px-3 text-small text-2">
      {richText(t("files.office.addRowsAtBottom"), {
        field: (
          <CountField
            edge="quiet"
            aria-label={t("files.office.rowsAdd")}
            className="h-slim w-thumb-sm shrink-0 text-small"
            value={text}
            onValueChange={setText}
          />
        ),
        more: <span className="truncate" />,
      })}
      <Button size="sm" onClick={() => appendRows(session, count)}>
        {t("files.office.addRows")}
      </Button>
    </div>
  );
}
