import type { ReactNode } from "react";
import type { Phrase } from "./text-keys.ts";

export interface PhrasedOption<Value> {
  value: Value;
  label: Phrase;
  description?: Phrase;
  icon?: ReactNode;
  disabled?: boolean;
}

/** The options of a table as controls take them, in the user's language. */
export const showOptions = <Value>(
  options: readonly PhrasedOption<Value>[],
  t: (phrase: Phrase) => string,
) =>
  options.map((option) => ({
    ...option,
    label: t(option.label),
    description: option.description && t(option.description),
  }));
