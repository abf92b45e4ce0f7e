import { Check, Pencil, Plus, Trash2, X } from "lucide-react";
import { useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

type Row = [key: string, value: string];

const rowLook = "flex min-h-tall items-center gap-2 border-b";

interface KeyValueListEditorProps {
  record: Record<string, string> | null;
  itemLabel: "Environment Variable" | "Header";
  disabled: boolean;
  isSaving: boolean;
  /** Calls `onSaved` only if the whole record was stored. */
  onSave: (record: Record<string, string>, onSaved: () => void) => void;
}

/** Values are often keys or tokens, so a row shows its value only while it is edited. */
export function KeyValueListEditor({
  record,
  itemLabel,
  disabled,
  isSaving,
  onSave,
}: KeyValueListEditorProps) {
  const { t } = useTranslator("settings");
  // The key of the row that is being edited, null for a new row.
  const [editedKey, setEditedKey] = useState<string | null>();
  const rows: Row[] = Object.entries(record ?? {});
  const isHeader = itemLabel === "Header";

  function save(newRows: Row[]): void {
    onSave(Object.fromEntries(newRows), () => {
      setEditedKey(undefined);
      showSuccess(`${itemLabel}s saved`);
    });
  }

  function saveEditedRow(edited: Row): void {
    const [key, value] = edited;
    if (!key || !value) showError(t("toolsMcp.keyValueRequired"));
    else if (key !== editedKey && rows.some(([other]) => other === key))
      showError(t("toolsMcp.duplicateKey"));
    else if (editedKey === null) save([...rows, edited]);
    else save(rows.map((row) => (row[0] === editedKey ? edited : row)));
  }

  const formFor = (row: Row) => (
    <RowForm
      key={row[0]}
      row={row}
      isHeader={isHeader}
      disabled={disabled || isSaving}
      onSave={saveEditedRow}
      onCancel={() => setEditedKey(undefined)}
    />
  );
  return (
    <div>
      {rows.map(([key, value]) =>
        key === editedKey ? (
          formFor([key, value])
        ) : (
          <div key={key} className={rowLook}>
            <span className="min-w-0 flex-1 truncate font-mono font-medium">{key}</span>
            <span className="flex-1 text-3">••••••••</span>
            <IconButton label={`Edit ${key}`} disabled={disabled} onClick={() => setEditedKey(key)}>
              <Pencil />
            </IconButton>
            <IconButton
              label={`Delete ${key}`}
              disabled={disabled || isSaving}
              onClick={() => save(rows.filter(([other]) => other !== key))}
            >
              <Trash2 className="text-danger" />
            </IconButton>
          </div>
        ),
      )}
      {editedKey === null ? (
        formFor(["", ""])
      ) : (
        <div className="flex min-h-tall items-center justify-between gap-2">
          <span className="text-2">
            {rows.length === 0 && `No ${itemLabel.toLowerCase()}s configured`}
          </span>
          <Button disabled={disabled} onClick={() => setEditedKey(null)}>
            <Plus />
            {isHeader ? "Add Header" : t("toolsMcp.addEnvVar")}
          </Button>
        </div>
      )}
    </div>
  );
}

interface RowFormProps {
  row: Row;
  isHeader: boolean;
  disabled: boolean;
  onSave: (row: Row) => void;
  onCancel: () => void;
}

function RowForm({ row, isHeader, disabled, onSave, onCancel }: RowFormProps) {
  const { t } = useTranslator("settings");
  const [key, setKey] = useState(row[0]);
  const [value, setValue] = useState(row[1]);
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
        event.preventDefault();
        onSave([key.trim(), value.trim()]);
      }}
    >
      <TextField
        {...field}
        autoFocus
        aria-label={t("toolsMcp.key")}
        placeholder={t(isHeader ? "toolsMcp.key" : "toolsMcp.keyPlaceholder")}
        value={key}
        onValueChange={setKey}
      />
      <TextField
        {...field}
        aria-label={t("toolsMcp.value")}
        placeholder={t(isHeader ? "toolsMcp.value" : "toolsMcp.valuePlaceholder")}
        value={value}
        onValueChange={setValue}
      />
      <IconButton type="submit" label="Save" disabled={disabled}>
        <Check />
      </IconButton>
      <IconButton label="Cancel" onClick={onCancel}>
        <X />
      </IconButton>
    </form>
  );
}
