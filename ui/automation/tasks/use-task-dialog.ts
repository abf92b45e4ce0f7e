import { useState } from "react";
import type { ScheduledTask } from "#bridge/contracts/task.ts";
import { useDialogSubject } from "../use-dialog-subject.ts";

/**
 * The dialog of a list's tasks, with its task as it is now. Newer tasks may push that off the list's page: then it
 * stays as it was there last, since the form would take back what others have changed.
 */
export function useTaskDialog(listed: ScheduledTask[] | undefined) {
  const dialog = useDialogSubject<ScheduledTask | undefined>();
  const [last, setLast] = useState<ScheduledTask>();
  const id = dialog.subject?.id;
  const present = listed?.find((task) => task.id === id);
  if (present && present !== last) setLast(present);
  return { ...dialog, subject: present ?? (last?.id === id ? last : dialog.subject) };
}
