import { useMutation } from "@tanstack/react-query";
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
  /** Its values are masked. */
  record: Record<string, string> | null;
  readValue: (key: string) => Promise<string>;
  itemLabel: "Environment Variable" | "Header";
  disabled: boolean;
  isSaving: boolean;
  /** Calls `onSaved` only if the whole record was stored. */
  onSave: (record: Record<string, string>, onSaved: () => void) => void;
}

/** Values are often keys or tokens, so a row reads and shows its value only while it is edited. */
export function KeyValueListEditor({
  record,
  readValue,
  itemLabel,
  disabled,
  isSaving,
  onSave,
}: KeyValueListEditorProps) {
  const { t } = useTranslator("settings");
  // Null for a new row.
  const [edited, setEdited] = useState<Row | null>();
  const editedKey = edited?.[0];
  const edit = useMutation({
    mutationFn: async (key: string): Promise<Row> => [key, await readValue(key)],
    onSuccess: setEdited,
    meta: { showErrorToast: true },
  });
  const rows: Row[] = Object.entries(record ?? {});
  const isHeader = itemLabel === "Header";

  function save(newRows: Row[]): void {
    onSave(Object.fromEntries(newRows), () => {
      setEdited(undefined);
      showSuccess(`${itemLabel}s saved`);
    });
  }

  function saveEditedRow(row: Row): void {
    const [key, value] = row;
    if (!key || !value) showError(t("toolsMcp.keyValueRequired"));
    else if (key !== editedKey && rows.some(([other]) => other === key))
      showError(t("toolsMcp.duplicateKey"));
    else if (edited === null) save([...rows, row]);
    else save(rows.map((other) => (other[0] === editedKey ? row : other)));
  }

  const formFor = (row: Row) => (
    <RowForm
      key={row[0]}
      row={row}
      isHeader={isHeader}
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
            <IconButton label={`Edit ${key}`} disabled={disabled} onClick={() => edit.mutate(key)}>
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
      {edited === null ? (
        formFor(["", ""])
      ) : (
        <div className="flex min-h-tall items-center justify-between gap-2">
          <span className="text-2">
            {rows.length === 0 && `No ${itemLabel.toLowerCase()}s configured`}
          </span>
          <Button disabled={disabled} onClick={() => setEdited(null)}>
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
