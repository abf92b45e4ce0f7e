/*
 * Shows the parts of a blueprint, as plain text or, where the caller passes onEdit, as controls
 * that change them; the prompt preview is for reading alone. The value stays with the caller: what
 * the user picks or types goes out through onEdit and is shown as chosen once it comes back as
 * value. The name and the colour keep a draft of their own meanwhile, the name passing on each
 * change as it is typed and the colour waiting for a commit. Template and theme build their
 * options from lists and share one select.
 */
import { Paperclip, Pencil } from "lucide-react";
import { useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { ColorField } from "#ui/kit/color-field.tsx";
import { Select, type SelectOption } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { folderNameOf } from "#ui/shared/folder-name.ts";
import { useAppTemplates } from "#ui/base/data/use-app-templates.ts";
import {
  customThemeSelectionId,
  noTheme,
  useCustomThemes,
  useThemes,
} from "#ui/base/data/use-themes.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import { editorKeys, useFieldDraft } from "./field-editor.tsx";
import { ToolCardNote } from "../frame/card-texts.tsx";

export interface FieldProps {
  id: string;
  value: string;
  /** Absent once the blueprint is approved. */
  onEdit?: (value: string) => void;
}

/**
 * Without onEdit the button is disabled and shows the name alone. The editor needs onEdit as well,
 * so an approval in the middle of editing brings the button back, though isEditing stays true.
 */
export function AppNameField({ id, value, onEdit }: FieldProps) {
  const { t } = useTranslator("chat");
  const [isEditing, setEditing] = useState(false);
  // The fallback is for display alone: the editor gets the raw value, so the translated text does
  // not slip into the blueprint as a name.
  const name = value || t("transcript.cards.untitledApp");
  if (isEditing && onEdit)
    return (
      <AppNameEditor id={id} value={value} onEdit={onEdit} onClose={() => setEditing(false)} />
    );
  return (
    <button
      id={id}
      type="button"
      aria-label={onEdit && t("transcript.cards.editAppName", { name })}
      title={onEdit && t("transcript.cards.editAppName2")}
      disabled={!onEdit}
      onClick={() => setEditing(true)}
      className="flex h-control max-w-full items-center gap-2 self-start rounded-1 text-title icon-14 enabled:cursor-text"
    >
      <span className="truncate">{name}</span>
      {onEdit && <Pencil className="text-3" />}
    </button>
  );
}

/**
 * useFieldDraft has already passed each change on, so Enter and leaving the field just close it,
 * while Escape first puts back the name from the start. With "Notes" at the start, typing "Notes
 * 2" sends "Notes 2", and clearing the field then sends "Notes" again, as a blank name is not
 * passed on.
 */
function AppNameEditor({ id, onClose, ...field }: Required<FieldProps> & { onClose: () => void }) {
  const { t } = useTranslator("chat");
  const { draft, change, cancel } = useFieldDraft({ ...field, onClose });
  return (
    <TextField
      id={id}
      autoFocus
      aria-label={t("transcript.cards.appName2")}
      value={draft}
      onValueChange={(text) => change(text)}
      onBlur={onClose}
      onKeyDown={editorKeys(false, onClose, cancel)}
    />
  );
}

/**
 * Compared with the length of the string: a prompt of 200 is shown whole and without a button, one
 * of 201 is cut at a word until the user asks for more.
 */
const previewLength = 200;

export function BlueprintPromptPreview({
  prompt,
  attachments,
}: {
  prompt: string;
  attachments: readonly string[];
}) {
  const { t } = useTranslator("chat");
  const [isWhole, setWhole] = useState(false);
  const isLong = prompt.length > previewLength;
  return (
    <div className="flex flex-col items-start gap-1 rounded-2 bg-sunken px-2.5 py-2">
      <ToolCardNote className="own-direction text-ui">
        {isLong && !isWhole ? truncateAtWord(prompt, previewLength) : prompt}
      </ToolCardNote>
      {isLong && (
        <Button variant="ghost" size="sm" className="-ml-2" onClick={() => setWhole(!isWhole)}>
          {isWhole ? t("common:showLess") : t("common:showMore")}
        </Button>
      )}
      {attachments.length > 0 && (
        <div className="flex flex-wrap items-center gap-1 text-small text-3 icon-12">
          <Paperclip />
          {t("transcript.cards.attachmentCount", { count: attachments.length })}
          {attachments.map((path) => (
            <Badge key={path} title={path}>
              {folderNameOf(path) || path}
            </Badge>
          ))}
        </div>
      )}
    </div>
  );
}

export function TemplateField(props: FieldProps) {
  const { t } = useTranslator("chat");
  // An unofficial template is left out unless the blueprint already names it; without that
  // exception ChoiceField would list the current choice as unknown.
  const options = useAppTemplates()
    .templates.filter(({ id, isOfficial }) => isOfficial || id === props.value)
    .map(({ id, title }) => ({ value: id, label: title }));
  return (
    <ChoiceField
      {...props}
      kind="template"
      label={t("transcript.cards.techStack")}
      options={options}
    />
  );
}

export function ThemeField(props: FieldProps) {
  const { t } = useTranslator("chat");
  const options = useThemes().themes.map(({ id, name }) => ({ value: id, label: name }));
  // A custom theme is chosen by what customThemeSelectionId makes of its id, so onEdit gets that
  // form and value must have it too, or ChoiceField finds no match.
  const custom = useCustomThemes().customThemes.map(({ id, name }) => ({
    value: customThemeSelectionId(id),
    label: name,
  }));
  return (
    <ChoiceField
      {...props}
      kind="theme"
      label={t("transcript.cards.theme2")}
      options={[{ value: noTheme, label: t("noTheme") }, ...options]}
      group={{ label: t("transcript.cards.customThemes"), options: custom }}
    />
  );
}

interface ChoiceFieldProps extends FieldProps {
  kind: "template" | "theme";
  label: string;
  options: SelectOption<string>[];
  group?: { label: string; options: SelectOption<string>[] };
}

function ChoiceField({ id, value, onEdit, kind, label, options, group }: ChoiceFieldProps) {
  const { t } = useTranslator("chat");
  // Searches the group as well, or a chosen custom theme would count as unknown.
  const chosen = [...options, ...(group?.options ?? [])].find((option) => option.value === value);
  if (!onEdit) return <span className="truncate">{chosen?.label ?? value}</span>;
  // A value that no option holds still gets an entry, so that the select can name it. The entry is
  // disabled: the user can move away from it but not pick it.
  const unknown = chosen
    ? []
    : [{ value, label: t(`transcript.cards.unknownChoice.${kind}`, { value }), disabled: true }];
  return (
    <Select
      id={id}
      aria-label={label}
      data-testid={`app-blueprint-${kind}-select`}
      value={value}
      onValueChange={onEdit}
      options={[...unknown, ...options, ...(group?.options.length ? [group] : [])]}
    />
  );
}

export function PrimaryColorField({ id, value, onEdit }: FieldProps) {
  const { t } = useTranslator("chat");
  /** What has been typed and is not saved yet. */
  const [draft, setDraft] = useState<string | null>(null);
  if (!onEdit)
    return (
      <span className="flex items-center gap-2 font-mono text-code">
        <span
          className="size-box rounded-1 border border-line-field"
          style={{ backgroundColor: value }}
        />
        {value}
      </span>
    );
  // The draft gives way to the value just when it is null, so a field that has been emptied stays
  // empty while the user types, and the saved colour does not jump back in.
  return (
    <ColorField
      id={`${id}-text`}
      pickerId={`${id}-picker`}
      aria-label={t("transcript.cards.primaryColorHexCode")}
      pickerLabel={t("transcript.cards.primaryColorPicker")}
      className="w-full"
      value={draft ?? value}
      onChange={setDraft}
      onCommit={(color) => {
        // From here the field shows value again, so a commit without a colour returns to the saved
        // one.
        setDraft(null);
        // A commit of the colour that is already saved sends no edit.
        if (color && color !== value) onEdit(color);
      }}
    />
  );
}
