/*
 * Wraps `TextField` as a controlled search input whose right end changes with its state. An empty
 * field shows the shortcut, a filled one the button that clears it, and `busy` puts a spinner
 * before either. The text lives with the caller, so typing and clearing both go through
 * `onValueChange`.
 */
import { Search, X } from "lucide-react";
import { useRef } from "react";
import { cn } from "./cn.ts";
import { IconButton } from "./icon-button.tsx";
import { Shortcut } from "./shortcut.tsx";
import { Spinner } from "./spinner.tsx";
import { TextField, type TextFieldProps } from "./text-field.tsx";
import { useKitTexts } from "./texts.ts";

interface SearchFieldProps extends Omit<
  TextFieldProps,
  "value" | "onValueChange" | "icon" | "trailing" | "edge" | "type"
> {
  value: string;
  onValueChange: (value: string) => void;
  /** Shows a spinner while the search runs. */
  busy?: boolean;
  /** The shortcut that leads here, shown while the field is empty. */
  shortcut?: string;
  /** Names the button that empties the field. */
  clearLabel?: string;
}

export function SearchField({
  value,
  onValueChange,
  busy,
  shortcut,
  clearLabel,
  className,
  ...props
}: SearchFieldProps) {
  const texts = useKitTexts();
  const input = useRef<HTMLInputElement>(null);
  // The clear button disappears as soon as the value is empty, and the focus would be lost with
  // it, so it moves to the input.
  const clear = () => {
    onValueChange("");
    input.current?.focus();
  };
  // The placeholder doubles as the accessible name, unless the caller passes an `aria-label`,
  // which wins because `props` is spread last. WebKit's own cancel button is hidden, since it
  // would stand beside the one drawn here.
  return (
    <TextField
      ref={input}
      type="search"
      edge="quiet"
      icon={<Search />}
      aria-label={props.placeholder}
      value={value}
      onValueChange={(text) => onValueChange(text)}
      className={cn("pr-1 [&_::-webkit-search-cancel-button]:hidden", className)}
      trailing={
        <>
          {busy && <Spinner className="mr-1" />}
          {value !== "" && (
            <IconButton size="xs" label={clearLabel ?? texts.clear} onClick={clear}>
              <X />
            </IconButton>
          )}
          {value === "" && shortcut && <Shortcut keys={shortcut} />}
        </>
      }
      {...props}
    />
  );
}
