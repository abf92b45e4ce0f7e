import { cn } from "./cn.ts";
import { TextField } from "./text-field.tsx";

interface ColorFieldProps {
  id?: string;
  /** As typed, so it need not be a colour yet. */
  value: string;
  onChange: (value: string) => void;
  /** Receives a colour that was picked, or typed and left; a text that is no colour comes as null. */
  onCommit?: (color: string | null) => void;
  disabled?: boolean;
  pickerId?: string;
  "aria-label"?: string;
  /** Names the swatch, if not like the text. */
  pickerLabel?: string;
  className?: string;
}

const isHexColor = (text: string): boolean => /^#[0-9a-f]{6}$/i.test(text);

/** A colour as text, with a swatch that opens the system's picker. */
export function ColorField({
  value,
  onChange,
  onCommit,
  disabled,
  pickerId,
  className,
  "aria-label": label,
  pickerLabel = label,
  ...props
}: ColorFieldProps) {
  return (
    <TextField
      mono
      placeholder="#000000"
      spellCheck={false}
      value={value}
      // Design tools copy colours without the sign.
      onValueChange={(text) => onChange(text.replace(/^[0-9a-f]{6}$/i, "#$&"))}
      onBlur={() => onCommit?.(isHexColor(value) ? value : null)}
      onKeyDown={({ key, currentTarget }) => onCommit && key === "Enter" && currentTarget.blur()}
      disabled={disabled}
      aria-label={label}
      className={cn("w-xs", className)}
      icon={
        <input
          type="color"
          id={pickerId}
          aria-label={pickerLabel}
          disabled={disabled}
          value={isHexColor(value) ? value : "#000000"}
          onChange={({ target }) => {
            onChange(target.value);
            onCommit?.(target.value);
          }}
          // The picker's own swatch knows only hex colours, and would show transparent as black.
          style={{ backgroundColor: CSS.supports("color", value) ? value : undefined }}
          className="block size-box appearance-none rounded-1 border border-line-field [&::-webkit-color-swatch]:invisible"
        />
      }
      {...props}
    />
  );
}
