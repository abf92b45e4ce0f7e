import type { ComponentProps, FocusEvent } from "react";
import { textToEdit } from "#bridge/shared/office/sheets/typed-cell.ts";
import { cn } from "#ui/kit/cn.ts";
import { handleEditKey, handleKeypad } from "./keys.ts";
import type { CellEdit, SessionProps } from "./session.ts";

type EditFieldProps = SessionProps & Pick<CellEdit, "field"> & ComponentProps<"textarea">;

/** In the cell, where it is empty and unseen until something is typed, and in the formula bar. A text area, since an input would drop line breaks. */
export function EditField({ session, field, className, ...props }: EditFieldProps) {
  const isIdle = () => field === "cell" && (!session.state.edit || session.isPickingElsewhere);
  function commitUnlessOtherField({ relatedTarget }: FocusEvent) {
    if (!relatedTarget?.hasAttribute("data-edit-field")) session.commitEdit();
  }
  return (
    <textarea
      data-edit-field
      rows={1}
      wrap="off"
      spellCheck={false}
      value={isIdle() ? "" : (session.state.edit?.value ?? textToEdit(session.cell))}
      onChange={({ target }) => session.edit(target.value, field)}
      onKeyDown={(event) => {
        handleKeypad(event);
        if (!isIdle()) handleEditKey(session, event);
      }}
      onMouseDown={() => session.editInside()}
      onBlur={commitUnlessOtherField}
      className={cn(
        "resize-none overflow-hidden bg-paper px-1.5 py-1 text-small -outline-offset-1",
        className,
      )}
      {...props}
    />
  );
}
