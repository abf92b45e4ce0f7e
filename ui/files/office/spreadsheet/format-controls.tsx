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
import { Select, type SelectOption } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import type { CellStyle } from "#bridge/shared/office/formula/sheet.ts";
import { ToolbarRule } from "../toolbar.tsx";
import { setDropdownOptions, setStyle, toggleStyle } from "./commands.ts";
import { type NumberFormat, numberFormatCodes, numberFormatOf } from "./number-formats.ts";
import type { SessionProps } from "./session.ts";

const fontToggles = [
  { name: "bold", label: "Bold (Ctrl+B)", icon: <Bold /> },
  { name: "italic", label: "Italic (Ctrl+I)", icon: <Italic /> },
  { name: "underline", label: "Underline (Ctrl+U)", icon: <Underline /> },
] as const;

const colors = [
  { name: "color", id: "text-color", label: "Text color", icon: <Baseline />, unset: "#000000" },
  { name: "fill", id: "fill-color", label: "Fill color", icon: <PaintBucket />, unset: "#ffffff" },
] as const;

const alignments = [
  { align: "left", icon: <AlignLeft /> },
  { align: "center", icon: <AlignCenter /> },
  { align: "right", icon: <AlignRight /> },
] as const;

const numberFormats: SelectOption<NumberFormat>[] = [
  { value: "general", label: "General" },
  { value: "number", label: "Number" },
  { value: "integer", label: "Integer" },
  { value: "currency", label: "Currency" },
  { value: "percent", label: "Percent" },
  { value: "date", label: "Date" },
];

export function FormatControls({ session }: SessionProps) {
  const style: CellStyle = session.cell.style ?? {};
  const thenFocusGrid = (change: () => void) => () => {
    change();
    session.focusGrid();
  };
  return (
    <>
      {fontToggles.map(({ name, label, icon }) => (
        <IconButton
          key={name}
          size="sm"
          label={label}
          pressed={Boolean(style[name])}
          onClick={thenFocusGrid(() => toggleStyle(session, name))}
        >
          {icon}
        </IconButton>
      ))}
      {colors.map(({ name, id, label, icon, unset }) => (
        <Popover
          key={id}
          trigger={
            <IconButton size="sm" label={label}>
              {icon}
            </IconButton>
          }
        >
          <ColorField
            id={id}
            aria-label={label}
            value={style[name] ?? unset}
            onChange={(color) => setStyle(session, { [name]: color })}
          />
        </Popover>
      ))}
      <ToolbarRule />
      {alignments.map(({ align, icon }) => (
        <IconButton
          key={align}
          size="sm"
          label={`Align ${align}`}
          pressed={style.align === align}
          onClick={thenFocusGrid(() => setStyle(session, { align }))}
        >
          {icon}
        </IconButton>
      ))}
      <Select
        aria-label="Number format"
        className="mx-1 h-slim w-thumb-md text-small"
        options={numberFormats}
        finalFocus={() => session.gridElement}
        value={numberFormatOf(style.numberFormat)}
        onValueChange={(name) => setStyle(session, { numberFormat: numberFormatCodes[name] })}
      />
      <Popover
        title="Dropdown options"
        open={session.state.popup === "options"}
        onOpenChange={(open) => session.set({ popup: open ? "options" : null })}
        trigger={
          <IconButton size="sm" label="Dropdown list (Stage/Status options)">
            <ListChecks />
          </IconButton>
        }
      >
        <OptionsEditor session={session} />
      </Popover>
      <ToolbarRule />
    </>
  );
}

function OptionsEditor({ session }: SessionProps) {
  const [text, setText] = useState(session.cell.style?.options?.join(", ") ?? "");
  function apply(options: string) {
    setDropdownOptions(session, options);
    session.set({ popup: null });
  }
  return (
    <form
      className="flex flex-col gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        apply(text);
      }}
    >
      <TextField
        aria-label="Dropdown options"
        placeholder="Not started, In progress, Done"
        value={text}
        onValueChange={(value) => setText(value)}
      />
      <p className="text-small text-2">Comma-separated. Cells become a colored picker.</p>
      <div className="flex justify-end gap-2">
        <Button size="sm" onClick={() => apply("")}>
          Remove
        </Button>
        <Button size="sm" variant="ink" type="submit">
          Apply
        </Button>
      </div>
    </form>
  );
}
