/*
 * Short forms of sonner's toasts; a loading one stays until its id is passed to `dismissToast`.
 */
import { toast } from "sonner";

export function showSuccess(message: string) {
  toast.success(message);
}

export function showError(message: string) {
  toast.error(message);
}

/** Returns the id that `dismissToast` takes. */
export function showLoading(message: string) {
  return toast.loading(message);
}

export function dismissToast(toastId: string | number) {
  toast.dismiss(toastId);
}
