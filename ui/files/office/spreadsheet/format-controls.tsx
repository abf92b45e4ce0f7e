/*
 * Draws the formatting part of the spreadsheet toolbar: font toggles, colours, alignment, number
 * format and the list of dropdown options. The controls show the style of the session's current
 * cell and pass changes to the commands, keeping no copy of the style themselves. The options
 * editor is the exception: it holds a draft text, which reaches the session only when it is
 * applied.
 */
import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  Baseline,
  Bold,
  Italic,
  ListChecks,
  PaintBucket,
  Underline,
} from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { ColorField } from "#ui/kit/color-field.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Popover } from "#ui/kit/popover.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import type { CellStyle } from "#bridge/shared/office/formula/sheet.ts";
import { type PhrasedOption, showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { ToolbarGroup } from "../toolbar.tsx";
import {
  isTooLongForList,
  readDropdownOptions,
  setDropdownOptions,
  setNumberFormat,
  setStyle,
  toggleStyle,
} from "./commands.ts";
import { type NumberFormat, numberFormatCodes, numberFormatOf } from "./number-formats.ts";
import type { SessionProps } from "./session.ts";

/**
 * Each name is both the style key that is read for the pressed state and the argument of
 * toggleStyle. The const assertion keeps the names as literals, so that they can index a
 * CellStyle.
 */
const fontToggles = [
  { name: "bold", label: phrase("home:files.office.boldCtrlB"), icon: <Bold /> },
  { name: "italic", label: phrase("home:files.office.italicCtrlI"), icon: <Italic /> },
  { name: "underline", label: phrase("home:files.office.underlineCtrlU"), icon: <Underline /> },
] as const;

/**
 * The unset colour is only what the picker shows when the style has none. It is not written to the
 * cell by being shown; setStyle runs on a change.
 */
const colors = [
  {
    name: "color",
    id: "text-color",
    label: phrase("home:files.office.textColor"),
    icon: <Baseline />,
    unset: "#000000",
  },
  {
    name: "fill",
    id: "fill-color",
    label: phrase("home:files.office.fillColor"),
    icon: <PaintBucket />,
    unset: "#ffffff",
  },
] as const;

/**
 * The align value is also the last part of the translation key of its label, so a new alignment
 * needs a text under files.office.align as well.
 */
const alignments = [
  { align: "left", icon: <AlignLeft /> },
  { align: "center", icon: <AlignCenter /> },
  { align: "right", icon: <AlignRight /> },
] as const;

/**
 * The select works with these names, while the style stores a format code. numberFormatOf turns
 * the code of the cell into a name, and numberFormatCodes turns the chosen name back into a code.
 */
const numberFormats: PhrasedOption<NumberFormat>[] = [
  { value: "general", label: phrase("home:files.office.general") },
  { value: "number", label: phrase("home:files.office.number") },
  { value: "integer", label: phrase("home:files.office.integer") },
  { value: "currency", label: phrase("home:files.office.currency") },
  { value: "percent", label: phrase("home:files.office.percent") },
  { value: "date", label: phrase("home:files.office.date") },
];

/**
 * The colour popovers open and close by themselves, but the one for dropdown options follows popup
 * in the session state, so the context menu of the grid can open it too by setting "options". The
 * popovers and the select name the session's cell field as the place for focus afterwards, through
 * a function, so that the field is looked up then and not at render.
 */
export function FormatControls({ session }: SessionProps) {
  const { t } = useTranslator("home");
  // A cell without a style counts as an empty one, so every toggle is unpressed and the pickers
  // fall back to their unset colours.
  const style: CellStyle = session.cell.style ?? {};
  return (
    <>
      <ToolbarGroup>
        {fontToggles.map(({ name, label, icon }) => (
          <IconButton
            key={name}
            size="sm"
            label={t(label)}
            pressed={Boolean(style[name])}
            onClick={() => toggleStyle(session, name)}
          >
            {icon}
          </IconButton>
        ))}
        {colors.map(({ name, id, label, icon, unset }) => (
          <Popover
            key={id}
            finalFocus={() => session.cellField}
            trigger={
              <IconButton size="sm" label={t(label)}>
                {icon}
              </IconButton>
            }
          >
            <ColorField
              id={id}
              aria-label={t(label)}
              value={style[name] ?? unset}
              onChange={(color) => setStyle(session, { [name]: color })}
            />
          </Popover>
        ))}
      </ToolbarGroup>
      <ToolbarGroup>
        {alignments.map(({ align, icon }) => (
          <IconButton
            key={align}
            size="sm"
            label={t(`files.office.align.${align}`)}
            pressed={style.align === align}
            onClick={() => setStyle(session, { align })}
          >
            {icon}
          </IconButton>
        ))}
        <Select
          aria-label={t("files.office.numberFormat")}
          className="mx-1 h-slim w-thumb-md text-small"
          options={showOptions(numberFormats, t)}
          finalFocus={() => session.cellField}
          value={numberFormatOf(style.numberFormat)}
          onValueChange={(name) => setNumberFormat(session, numberFormatCodes[name])}
        />
        <Popover
          title={t("files.office.dropdownOptions")}
          finalFocus={() => session.cellField}
          open={session.state.popup === "options"}
          onOpenChange={(open) => session.set({ popup: open ? "options" : null })}
          trigger={
            <IconButton size="sm" label={t("files.office.dropdownListStageStatus")}>
              <ListChecks />
            </IconButton>
          }
        >
          <OptionsEditor session={session} />
        </Popover>
      </ToolbarGroup>
    </>
  );
}

/**
 * Edits the options as one line of text and reads them back from it on each render, so the hint
 * and the Apply button follow the typing. Nothing is stored before Apply or Remove.
 */
function OptionsEditor({ session }: SessionProps) {
  const { t } = useTranslator("home");
  // Options "Open" and "Done" start as "Open, Done". The cell is read only when the editor mounts;
  // later renders keep the draft, even if the cell has changed.
  const [text, setText] = useState(session.cell.style?.options?.join(", ") ?? "");
  const options = readDropdownOptions(text);
  const isTooLong = isTooLongForList(options);
  // Both buttons end here: Apply passes the options that were read, Remove an empty list, which
  // needs no length check. Clearing popup closes the popover, as its open state comes from the
  // session.
  function apply(chosen: string[]) {
    setDropdownOptions(session, chosen);
    session.set({ popup: null });
  }
  return (
    <form
      className="flex flex-col gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form and load a page. The length is checked
        // again below, so the limit does not depend on the disabled button alone.
        event.preventDefault();
        if (!isTooLong) apply(options);
      }}
    >
      <TextField
        aria-label={t("files.office.dropdownOptions")}
        placeholder={t("files.office.notStartedInProgress")}
        value={text}
        onValueChange={(value) => setText(value)}
      />
      <p className="text-small text-2">
        {t(isTooLong ? "files.office.listTooLong" : "files.office.commaSeparatedCellsBecome")}
      </p>
      <div className="flex justify-end gap-2">
        <Button size="sm" onClick={() => apply([])}>
          {t("common:remove")}
        </Button>
        <Button size="sm" variant="ink" type="submit" disabled={isTooLong}>
          {t("files.office.apply")}
        </Button>
      </div>
    </form>
  );
}
