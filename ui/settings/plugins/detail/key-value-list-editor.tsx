/*
 * Edits a record of names and hidden values, one row at a time. The rows come from the `record`
 * prop, while the open row is local state, filled with the value that `readValue` fetches. Saving
 * or deleting a row hands the complete new record to `onSave`, and an edited row closes only once
 * the caller reports success.
 */
import { useMutation } from "@tanstack/react-query";
import { Check, Pencil, Plus, Trash2, X } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { EnvValueField } from "#ui/shared/env-value-field.tsx";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

type Row = [key: string, value: string];

const rowLook = "flex min-h-tall items-center gap-2 border-b";

interface ListTexts {
  none: Phrase;
  add: Phrase;
  saved: Phrase;
  key: Phrase;
  value: Phrase;
}

export const environmentTexts: ListTexts = {
  none: phrase("settings:plugins.noEnvironmentVariables"),
  add: phrase("settings:toolsMcp.addEnvVar"),
  saved: phrase("settings:plugins.environmentVariablesSaved"),
  key: phrase("settings:toolsMcp.keyPlaceholder"),
  value: phrase("settings:toolsMcp.valuePlaceholder"),
};

export const headerTexts: ListTexts = {
  none: phrase("settings:plugins.noHeaders"),
  add: phrase("settings:plugins.addHeader"),
  saved: phrase("settings:plugins.headersSaved"),
  key: phrase("settings:toolsMcp.key"),
  value: phrase("settings:toolsMcp.value"),
};

interface KeyValueListEditorProps {
  /** What is stored, with masked values. */
  record: Record<string, string> | null;
  /**
   * Called each time a row is opened for editing, with the name of that row.
   */
  readValue: (key: string) => Promise<string>;
  texts: ListTexts;
  disabled: boolean;
  /**
   * Blocks the form and the delete buttons, since a second save built from the old record would
   * undo the first.
   */
  isSaving: boolean;
  /** Calls `onSaved` only if the whole record was stored. */
  onSave: (record: Record<string, string>, onSaved: () => void) => void;
}

/** Values are often keys or tokens, so a row reads and shows its value only while it is edited. */
export function KeyValueListEditor({
  record,
  readValue,
  texts,
  disabled,
  isSaving,
  onSave,
}: KeyValueListEditorProps) {
  const { t } = useTranslator("settings");
  // Null for a new row.
  const [opened, setEdited] = useState<Row | null>();
  // Another window may have deleted the row, and its form with it.
  const edited = opened && !Object.hasOwn(record ?? {}, opened[0]) ? undefined : opened;
  // `edited` is undefined when no row is open, null for a new row and a pair for an existing one.
  // This key is undefined in both of the first two cases, so they must be told apart by `edited`
  // itself.
  const editedKey = edited?.[0];
  // Another row would take the place of the one that is being written.
  const isEditing = edited !== undefined;
  const edit = useMutation({
    // The key is returned along with the value, so that the result can be stored as the open row.
    mutationFn: async (key: string): Promise<Row> => [key, await readValue(key)],
    onSuccess: setEdited,
    meta: { showErrorToast: true },
  });
  const rows: Row[] = Object.entries(record ?? {});

  // Sends all rows, since `onSave` takes the whole record; rows that were not edited go back with
  // their masked values. On failure neither `onSaved` nor the toast runs, so an open form keeps
  // its text.
  function save(newRows: Row[], onSaved?: () => void): void {
    onSave(Object.fromEntries(newRows), () => {
      onSaved?.();
      showSuccess(texts.saved);
    });
  }

  // With rows A and B and A open, submitting C puts C in A's place and leaves B where it is.
  // Submitting B is refused, because `Object.fromEntries` would merge the two rows into one.
  // Keeping the name A is allowed, as it equals `editedKey`; for a new row any existing name
  // counts as a duplicate.
  function saveEditedRow(row: Row): void {
    const [key, value] = row;
    // Both arrive trimmed from the form, so blanks alone count as missing.
    if (!key || !value) showError(t("toolsMcp.keyValueRequired"));
    else if (key !== editedKey && rows.some(([other]) => other === key))
      showError(t("toolsMcp.duplicateKey"));
    else
      save(
        edited === null
          ? [...rows, row]
          : rows.map((other) => (other[0] === editedKey ? row : other)),
        () => setEdited(undefined),
      );
  }

  // Keyed by the row's stored name, so that opening another row mounts a new form, while a refresh
  // of the record leaves the typed text alone.
  const formFor = (row: Row) => (
    <RowForm
      key={row[0]}
      row={row}
      texts={texts}
      disabled={disabled || isSaving}
      onSave={saveEditedRow}
      onCancel={() => setEdited(undefined)}
    />
  );
  return (
    <div>
      {rows.map(([key]) =>
        edited && key === editedKey ? (
          formFor(edited)
        ) : (
          <div key={key} className={rowLook}>
            <span className="min-w-0 flex-1 truncate font-mono font-medium">{key}</span>
            <span className="flex-1 text-3">••••••••</span>
            <IconButton
              label={t("plugins.edit", { key })}
              disabled={disabled || isEditing}
              onClick={() => edit.mutate(key)}
            >
              <Pencil />
            </IconButton>
            <IconButton
              label={t("plugins.delete", { key })}
              disabled={disabled || isSaving}
              onClick={() => save(rows.filter(([other]) => other !== key))}
            >
              <Trash2 className="text-danger" />
            </IconButton>
          </div>
        ),
      )}
      {edited === null ? (
        formFor(["", ""])
      ) : (
        <div className="flex min-h-tall items-center justify-between gap-2">
          <span className="text-2">{rows.length === 0 && t(texts.none)}</span>
          <Button disabled={disabled || isEditing} onClick={() => setEdited(null)}>
            <Plus />
            {t(texts.add)}
          </Button>
        </div>
      )}
    </div>
  );
}

interface RowFormProps {
  row: Row;
  texts: ListTexts;
  disabled: boolean;
  onSave: (row: Row) => void;
  onCancel: () => void;
}

/**
 * Holds the text of the open row until it is submitted. The kind of value field depends on `texts`
 * being the very object `environmentTexts`; a copy of it would get the field for headers.
 */
function RowForm({ row, texts, disabled, onSave, onCancel }: RowFormProps) {
  const { t } = useTranslator("settings");
  // Only the initial text: later changes of `row` do not reach this state.
  const [key, setKey] = useState(row[0]);
  const [value, setValue] = useState(row[1]);
  // A header has one line.
  const ValueField = texts === environmentTexts ? EnvValueField : TextField;
  const field = {
    mono: true,
    autoComplete: "off",
    spellCheck: false,
    className: "flex-1",
    disabled,
  };
  return (
    <form
      className={rowLook}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a new page.
        event.preventDefault();
        // Trimmed before the checks of the list, so " B " collides with an existing B.
        if (!disabled) onSave([key.trim(), value.trim()]);
      }}
    >
      <TextField
        {...field}
        autoFocus
        aria-label={t("toolsMcp.key")}
        placeholder={t(texts.key)}
        value={key}
        onValueChange={setKey}
      />
      <ValueField
        {...field}
        aria-label={t("toolsMcp.value")}
        placeholder={t(texts.value)}
        value={value}
        onValueChange={setValue}
      />
      <IconButton type="submit" label={t("common:save")} disabled={disabled}>
        <Check />
      </IconButton>
      <IconButton label={t("common:cancel")} onClick={onCancel}>
        <X />
      </IconButton>
    </form>
  );
}
