import { withLatinDigits } from "#bridge/shared/latin-digits.ts";
import { TextField, type TextFieldProps } from "./text-field.tsx";

interface CountFieldProps extends Omit<TextFieldProps, "type" | "onValueChange"> {
  /** Receives digits only. */
  onValueChange(value: string): void;
}

/**
 * A whole number. Many people write 128000 as "128.000", of which the browser's own number field
 * makes 128.
 */
export function CountField({ onValueChange, ...props }: CountFieldProps) {
  const takeDigits = (text: string) =>
    onValueChange(withLatinDigits(text).replaceAll(/[^0-9]/g, ""));
  return (
    <TextField
      inputMode="numeric"
      {...props}
      // To take a separator out again would move the caret to the end.
      onBeforeInput={(event) => {
        if (!/\p{Nd}/u.test(event.data)) event.preventDefault();
      }}
      // An input method replaces what it has composed, and must find that as it was.
      onValueChange={(text, { event }) =>
        event instanceof InputEvent && event.isComposing ? onValueChange(text) : takeDigits(text)
      }
      onCompositionEnd={({ currentTarget }) => takeDigits(currentTarget.value)}
    />
  );
}
