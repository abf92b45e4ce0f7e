/*
 * Ties react-hook-form fields to accessible markup. Form passes the form methods down, FormField
 * publishes the field's name and registers it through Controller, and FormItem publishes a
 * generated id. The label, control, description and message read both contexts through
 * useFormField, so they belong inside a FormItem within a FormField within a Form.
 */
import { createContext, useContext, useId, type ComponentProps } from "react";
import { Slot } from "radix-ui";
import {
  Controller,
  FormProvider,
  useFormContext,
  useFormState,
  type ControllerProps,
  type FieldPath,
  type FieldValues,
} from "react-hook-form";
import { Label } from "@/components/ui/label";
import { cn } from "@/lib/utils";

const Form = FormProvider;

const FieldNameContext = createContext("");
const ItemIdContext = createContext("");

function FormField<
  Values extends FieldValues = FieldValues,
  Name extends FieldPath<Values> = FieldPath<Values>,
>(props: ControllerProps<Values, Name>) {
  return (
    <FieldNameContext value={props.name}>
      <Controller {...props} />
    </FieldNameContext>
  );
}

/** The state of the field around, and the ids that tie its parts together. */
function useFormField() {
  // useFormState is narrowed to this field's name, and its result goes to getFieldState below, so
  // a part re-renders when the state of its own field changes.
  const name = useContext(FieldNameContext);
  const id = useContext(ItemIdContext);
  const { getFieldState } = useFormContext();
  const formState = useFormState({ name });
  // The check comes after the hooks because React needs them to run in the same order on each
  // render.
  if (!name) throw new Error("useFormField should be used within <FormField>");
  return {
    id,
    name,
    formItemId: `${id}-form-item`,
    formDescriptionId: `${id}-form-item-description`,
    formMessageId: `${id}-form-item-message`,
    ...getFieldState(name, formState),
  };
}

/**
 * useId gives each mounted item its own prefix: for an id "x" the control becomes "x-form-item"
 * and the message "x-form-item-message".
 */
function FormItem({ className, ...props }: ComponentProps<"div">) {
  return (
    <ItemIdContext value={useId()}>
      <div className={cn("space-y-2", className)} {...props} />
    </ItemIdContext>
  );
}

function FormLabel({ className, ...props }: ComponentProps<typeof Label>) {
  const { error, formItemId } = useFormField();
  return (
    <Label htmlFor={formItemId} className={cn(error && "text-destructive", className)} {...props} />
  );
}

/**
 * Slot adds no element of its own but merges these attributes into its single child, so the input
 * itself gets the id that FormLabel's htmlFor points to.
 */
function FormControl(props: ComponentProps<typeof Slot.Root>) {
  const { error, formItemId, formDescriptionId, formMessageId } = useFormField();
  return (
    <Slot.Root
      id={formItemId}
      aria-describedby={error ? `${formDescriptionId} ${formMessageId}` : formDescriptionId}
      aria-invalid={Boolean(error)}
      {...props}
    />
  );
}

function FormDescription({ className, ...props }: ComponentProps<"p">) {
  const { formDescriptionId } = useFormField();
  return (
    <p
      id={formDescriptionId}
      className={cn("text-sm text-muted-foreground", className)}
      {...props}
    />
  );
}

/** What is wrong with the field; its children while nothing is. */
function FormMessage({ className, children, ...props }: ComponentProps<"p">) {
  const { error, formMessageId } = useFormField();
  const message = error ? String(error.message ?? "") : children;
  // An error without message text gives an empty string, so no empty paragraph is left behind.
  if (!message) return null;
  return (
    <p
      id={formMessageId}
      className={cn("text-sm font-medium text-destructive", className)}
      {...props}
    >
      {message}
    </p>
  );
}

export {
  useFormField,
  Form,
  FormItem,
  FormLabel,
  FormControl,
  FormDescription,
  FormMessage,
  FormField,
};
