/*
 * Keeps the toasts in module state, so that `toast` also works outside components. Each change
 * replaces the array and tells the listeners, through which `useToast` renders again; changing it
 * in place would go unnoticed.
 */
import { useSyncExternalStore, type ReactNode } from "react";
import type { ToastProps } from "@/components/ui/toast";

type Toast = Omit<ToastProps, "title" | "id"> & {
  title?: ReactNode;
  description?: ReactNode;
  action?: ReactNode;
};
type ShownToast = Toast & { id: string };

const maxToasts = 3;
// A closed toast stays for its way out.
const removalDelay = 1000;

let toasts: ShownToast[] = [];
let nextId = 1;
const listeners = new Set<() => void>();

function show(next: ShownToast[]) {
  toasts = next;
  for (const listener of listeners) listener();
}

function change(id: string, props: Partial<Toast>) {
  show(toasts.map((one) => (one.id === id ? { ...one, ...props } : one)));
}

/** Closes one toast, or all of them. */
function dismiss(id?: string) {
  // The loop runs over the array as it was at the start, though `change` replaces `toasts`
  // meanwhile. The timer filters the list of its own time, so toasts added since then stay.
  for (const one of toasts) {
    if (id !== undefined && one.id !== id) continue;
    change(one.id, { open: false });
    setTimeout(() => show(toasts.filter((other) => other.id !== one.id)), removalDelay);
  }
}

/** Shows a message that goes away by itself. */
function toast(props: Toast) {
  const id = String(nextId++);
  const onOpenChange = (open: boolean) => {
    if (!open) dismiss(id);
  };
  // With three shown, a fourth pushes the oldest out at once, without its way out.
  show([{ ...props, id, open: true, onOpenChange }, ...toasts].slice(0, maxToasts));
  return {
    id,
    dismiss: () => dismiss(id),
    update: (newProps: Partial<Toast>) => change(id, newProps),
  };
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function useToast() {
  return {
    toasts: useSyncExternalStore(subscribe, () => toasts),
    toast,
    dismiss,
  };
}

export { useToast, toast };
