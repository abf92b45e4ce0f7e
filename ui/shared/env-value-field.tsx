import type { ComponentProps } from "react";
import { TextArea } from "#ui/kit/text-area.tsx";

/**
 * The value of an environment variable. A text field would drop the line breaks of a private key. Enter
 * saves as there, unless the value has several lines.
 */
export function EnvValueField({
  value,
  onValueChange,
  ...props
}: Omit<ComponentProps<typeof TextArea>, "value"> & {
  value: string;
  onValueChange: (value: string) => void;
}) {
  return (
    <TextArea
      mono
      rows={1}
      {...props}
      value={value}
      onChange={(event) => onValueChange(event.target.value)}
      onKeyDown={(event) => {
        if (event.key !== "Enter" || event.shiftKey || value.includes("\n")) return;
        event.preventDefault();
        event.currentTarget.form?.requestSubmit();
      }}
    />
  );
}
