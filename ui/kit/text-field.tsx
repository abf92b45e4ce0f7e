import { Input } from "@base-ui/react/input";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";
import { fieldFrame } from "./field-frame.ts";
import { ownKeys } from "./own-keys.ts";

export interface TextFieldProps extends Omit<Input.Props, "className" | "size"> {
  /** `lg` in forms. */
  size?: "md" | "lg";
  edge?: "field" | "quiet";
  /** Before the text. */
  icon?: ReactNode;
  /** After the text: a unit, a key cap, a small icon button. */
  trailing?: ReactNode;
  /** Code, paths and keys. */
  mono?: boolean;
  /**
   * For a name that is to be changed: what is typed first takes its place. In that of a file the ending stays, without
   * which no program opens it.
   */
  selectText?: boolean | "file";
  className?: string;
}

/** A year is no ending, and ".env" is a whole name. */
const lengthWithoutEnding = (name: string) => name.replace(/(?<=.)\.(?=\w*[a-z])\w+$/i, "").length;

/** One line of text. Wrap it in a `Field` to give it a label, a description or an error. */
export function TextField({
  size = "md",
  edge,
  icon,
  trailing,
  mono,
  selectText,
  className,
  onKeyDown,
  ...props
}: TextFieldProps) {
  return (
    <span className={cn(fieldFrame({ size, edge }), className)}>
      {icon && <span className="shrink-0 text-3">{icon}</span>}
      <Input
        dir={mono ? "ltr" : "auto"}
        className={cn("h-full min-w-0 flex-1 truncate outline-none", mono && "font-mono text-code")}
        {...(selectText && {
          onFocus: ({ currentTarget: input }) =>
            selectText === "file"
              ? input.setSelectionRange(0, lengthWithoutEnding(input.value))
              : input.select(),
        })}
        {...props}
        onKeyDown={ownKeys(onKeyDown)}
      />
      {trailing}
    </span>
  );
}
