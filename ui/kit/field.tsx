import { Field as BaseField } from "@base-ui/react/field";
import type { ReactNode } from "react";
import { cn } from "./cn.ts";

interface FieldProps {
  label?: ReactNode;
  /** Stands under the control. */
  description?: ReactNode;
  /** Says what is wrong, in place of the description, and marks the control. */
  error?: ReactNode;
  disabled?: boolean;
  className?: string;
  /** The control; label, description and error are tied to it. */
  children: ReactNode;
}

export function Field({ label, description, error, disabled, className, children }: FieldProps) {
  return (
    <BaseField.Root
      disabled={disabled}
      invalid={Boolean(error)}
      className={cn("flex min-w-0 flex-col gap-1", className)}
    >
      {label && <BaseField.Label className="self-start font-medium">{label}</BaseField.Label>}
      {children}
      {error ? (
        <BaseField.Error match className="text-small text-danger">
          {error}
        </BaseField.Error>
      ) : (
        description && (
          <BaseField.Description className="text-small text-2">{description}</BaseField.Description>
        )
      )}
    </BaseField.Root>
  );
}
