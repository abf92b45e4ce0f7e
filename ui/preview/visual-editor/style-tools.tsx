/*
 * Offers popovers for margin, padding, border, background and, where the component has static
 * text, its font and colour. The tools hold no values: they show what the parent passes in, and
 * report a change as a style name with the text from the control. Small helpers build the number,
 * colour and choice fields, so that reading a value and reporting it work alike for the styles of
 * one kind. Units and validity are left to toStyleEdit, which the parent applies to the reported
 * text.
 */
import { Maximize, Minimize, PaintBucket, Square, Type } from "lucide-react";
import type { InputEvent } from "react";
import { ColorField } from "#ui/kit/color-field.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showOptions } from "#ui/base/translations/options.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { fontFamilyOptions, fontWeightOptions } from "./font-options.ts";
import type { StyleName, StyleValues } from "./style-values.ts";
import { StyleToolPopover } from "./tool-popover.tsx";

interface StyleToolsProps {
  values: StyleValues;
  hasStaticText: boolean;
  /**
   * The value comes without a unit and may be empty or half-typed.
   */
  onChange(name: StyleName, value: string): void;
}

/** A browser whose own language writes "1.5" drops the comma of "1,5", which became 15 pixels. */
function takeDecimalComma(event: InputEvent<HTMLInputElement>): void {
  // Acts on a lone typed comma, and only where the browser formats 1.5 with a point. In a language
  // that writes "1,5" the comma is left to the number field.
  if (event.data !== "," || !(1.5).toLocaleString().includes(".")) return;
  // The comma has to be stopped first, or it would be entered besides the point. insertText then
  // puts the point at the caret as typing would, so the usual input event still reaches the field.
  event.preventDefault();
  document.execCommand("insertText", false, ".");
}

export function StyleTools({ values, hasStaticText, onChange }: StyleToolsProps) {
  const { t } = useTranslator("home");
  // Shows the first number in the value, as a number input accepts no unit: "16px" gives "16",
  // "-8px" gives "-8", and "auto" or an empty value gives an empty field.
  const numberField = (name: StyleName, label: string, placeholder: string) => (
    <Field label={label}>
      <TextField
        type="number"
        selectText
        min={0}
        placeholder={placeholder}
        value={/-?[\d.]+/.exec(values[name])?.[0] ?? ""}
        onBeforeInput={takeDecimalComma}
        onValueChange={(value) => onChange(name, value)}
        trailing={<span className="text-3">{t("preview.visualEditor.px")}</span>}
      />
    </Field>
  );
  const colorField = (name: StyleName, label: string) => (
    <Field label={label}>
      <ColorField
        value={values[name]}
        pickerLabel={t("preview.visualEditor.openPicker")}
        onChange={(value) => onChange(name, value)}
        className="w-full"
      />
    </Field>
  );
  // A value missing from the options selects the empty default option. A measured weight of "350",
  // for example, is shown as the default.
  const choiceField = (name: StyleName, label: string, options: typeof fontWeightOptions) => (
    <Field label={label}>
      <Select
        value={options.some(({ value }) => value === values[name]) ? values[name] : ""}
        onValueChange={(value) => onChange(name, value)}
        options={showOptions(options, t)}
      />
    </Field>
  );
  // One field covers two opposite sides: X stands for left and right, Y for top and bottom. The
  // template strings yield names such as "marginX", which the compiler checks against StyleName.
  const spacingFields = (kind: "margin" | "padding") => (
    <div className="grid grid-cols-2 gap-2">
      {numberField(`${kind}X`, t("preview.visualEditing.horizontal"), "10")}
      {numberField(`${kind}Y`, t("preview.visualEditing.vertical"), "10")}
    </div>
  );

  // The text tools are left out when the component has no static text.
  return (
    <>
      <StyleToolPopover icon={<Maximize />} title={t("preview.visualEditing.margin")}>
        {spacingFields("margin")}
      </StyleToolPopover>
      <StyleToolPopover icon={<Minimize />} title={t("preview.visualEditing.padding")}>
        {spacingFields("padding")}
      </StyleToolPopover>
      <StyleToolPopover icon={<Square />} title={t("preview.visualEditing.border")}>
        <div className="grid grid-cols-2 gap-2">
          {numberField("borderWidth", t("preview.visualEditing.width"), "1")}
          {numberField("borderRadius", t("preview.visualEditing.radius"), "4")}
        </div>
        {colorField("borderColor", t("preview.visualEditing.color"))}
      </StyleToolPopover>
      <StyleToolPopover
        icon={<PaintBucket />}
        title={t("preview.visualEditing.backgroundColor")}
        tooltip={t("preview.visualEditing.background")}
      >
        {colorField("backgroundColor", t("preview.visualEditing.color"))}
      </StyleToolPopover>
      {hasStaticText && (
        <StyleToolPopover icon={<Type />} title={t("preview.visualEditing.textStyle")}>
          {numberField("fontSize", t("preview.visualEditing.fontSize"), "16")}
          {choiceField("fontWeight", t("preview.visualEditing.fontWeight"), fontWeightOptions)}
          {choiceField("fontFamily", t("preview.visualEditing.fontFamily"), fontFamilyOptions)}
          {colorField("textColor", t("preview.visualEditing.textColor"))}
        </StyleToolPopover>
      )}
    </>
  );
}
