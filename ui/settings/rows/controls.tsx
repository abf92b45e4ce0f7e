/*
 * Building blocks for settings rows: a labelled switch, a labelled select and two kinds of extra
 * line for a description. `SwitchRow` and `SelectRow` keep no state: they show the value they get
 * and report changes. `FlagRow` connects a `SwitchRow` to the stored settings. In the labelled
 * rows `id` ties the label to its control, so it must be unique in the page.
 */
import type { ReactNode } from "react";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { Select } from "#ui/kit/select.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { type PhrasedOption, showOptions } from "#ui/base/translations/options.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useSettingWriter } from "./use-setting-writer.ts";

interface RowProps {
  /** The control's id. */
  id: string;
  label: string;
  description: ReactNode;
}

interface SwitchRowProps extends RowProps {
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
}

/**
 * `checked` and `disabled` travel in `state`. The handler is wrapped so that `onChange` gets the
 * boolean alone, whatever else the switch passes along.
 */
export function SwitchRow({ id, label, description, onChange, ...state }: SwitchRowProps) {
  return (
    <SettingRow htmlFor={id} label={label} description={description}>
      <Switch
        id={id}
        aria-label={label}
        aria-describedby={`${id}-description`}
        onCheckedChange={(checked) => onChange(checked)}
        {...state}
      />
    </SettingRow>
  );
}

/**
 * The settings that can hold both true and false. A type of `boolean | undefined` passes the test,
 * while a string, a number or the literal `true` maps to `never`, which drops the key. This stops
 * `FlagRow` from writing a boolean over another kind of setting.
 */
type Flag = keyof {
  [Key in keyof UserSettings as boolean extends UserSettings[Key] ? Key : never]: unknown;
};

interface FlagRowProps extends RowProps {
  flag: Flag;
}

/** A switch that shows and writes one boolean setting. */
export function FlagRow({ flag, ...row }: FlagRowProps) {
  const { settings, write } = useSettingWriter();
  return (
    <SwitchRow
      {...row}
      checked={settings?.[flag] === true}
      onChange={(isOn) => write({ [flag]: isOn })}
    />
  );
}

interface SelectRowProps<Value> extends RowProps {
  value: Value | null;
  options: readonly PhrasedOption<Value>[];
  /** Also shown for a stored value that is not among the options. */
  placeholder?: string;
  onChange: (value: Value) => void;
}

export function SelectRow<Value>({
  id,
  label,
  description,
  options,
  onChange,
  ...select
}: SelectRowProps<Value>) {
  // Needs no namespace, since the phrases of the options name their own, as in
  // `settings:rows.defaultZoomLevel`.
  const { t } = useTranslator();
  return (
    <SettingRow htmlFor={id} label={label} description={description}>
      <Select
        id={id}
        aria-describedby={`${id}-description`}
        options={showOptions(options, t)}
        onValueChange={onChange}
        {...select}
      />
    </SettingRow>
  );
}

/** A line of its own under a row's description. */
export function RowWarning({ children }: { children: ReactNode }) {
  // The span makes mixed children a single flex item, so they wrap as one text.
  return (
    <Status variant="warn" className="mt-1 flex items-start [&>svg]:mt-px [&>svg]:shrink-0">
      <span>{children}</span>
    </Status>
  );
}

interface PathLineProps {
  caption: string;
  path: string;
  isBroken?: boolean;
  /** Stands after the path. */
  children?: ReactNode;
}

export function PathLine({ caption, path, isBroken, children }: PathLineProps) {
  return (
    <div className="mt-1 flex flex-wrap items-center gap-x-1.5">
      <span className="text-3">{caption}</span>
      <code className={isBroken ? "text-danger" : "text-1"}>{path}</code>
      {children}
    </div>
  );
}
