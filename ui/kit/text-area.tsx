import { Field } from "@base-ui/react/field";
import type { ComponentProps } from "react";
import { cn } from "./cn.ts";
import { fieldFrame } from "./field-frame.ts";
import { ownKeys } from "./own-keys.ts";
import { SteadyCaret } from "./steady-caret.tsx";

interface TextAreaProps extends ComponentProps<"textarea"> {
  /** Code and keys. */
  mono?: boolean;
}

/** Several lines of text. It grows with its content; `max-h-*` in its class name stops it. */
export function TextArea({ mono, rows = 3, className, style, onKeyDown, ...props }: TextAreaProps) {
  return (
    <SteadyCaret>
      {(field) => (
        <Field.Control
          ref={field}
          render={
            <textarea
              dir="auto"
              // A field that grows with its content takes no heed of rows.
              style={{ minHeight: `calc(${rows} * 1lh + var(--spacing-2_5))`, ...style }}
              className={cn(
                fieldFrame({ size: "auto" }),
                "field-sizing-content resize-none px-2 py-1",
                mono && "font-mono text-code",
                className,
              )}
              {...props}
              onKeyDown={ownKeys(onKeyDown)}
            />
          }
        />
      )}
    </SteadyCaret>
  );
}
