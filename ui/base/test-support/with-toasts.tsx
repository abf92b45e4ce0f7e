import type { createStore } from "jotai";
import type { FunctionComponent } from "react";
import { toast } from "sonner";
import { Toaster } from "#ui/kit/toast.tsx";
import { renderInWindow } from "./test-window.tsx";
import { queryClient } from "../query-client.ts";

// Toasts stay, whatever time they ask for: a busy machine may take longer to look for one.
const { custom, success, warning } = toast;
toast.custom = (view, options) => custom(view, { ...options, duration: Infinity });
toast.success = (text, options) => success(text, { ...options, duration: Infinity });
toast.warning = (text, options) => warning(text, { ...options, duration: Infinity });

// So they must not block clicks, nor may the buttons of those that are hidden behind newer ones.
const clicksPassToasts = `
  [data-sonner-toaster] { pointer-events: none; }
  [data-sonner-toast][data-visible="true"] button { pointer-events: auto; }
`;

/** Renders a view with the window's own cache, which shows failures, and with its toasts. */
export async function renderWithToasts(
  View: FunctionComponent,
  options: { path?: string; store?: ReturnType<typeof createStore> } = {},
) {
  queryClient.clear();
  // A new toaster shows again what the tests before have left.
  toast.dismiss();
  const { screen, store, router } = await renderInWindow(
    () => (
      <>
        <View />
        <Toaster duration={Infinity} />
        <style>{clicksPassToasts}</style>
      </>
    ),
    { ...options, queryClient },
  );
  return { screen, store, router, address: () => router.state.location.href };
}

/** Runs a hook in such a window; `last.current` is what it gave last. */
export async function renderHookInWindow<Result>(hook: () => Result) {
  const last = {} as { current: Result };
  const window = await renderWithToasts(() => {
    last.current = hook();
    return null;
  });
  return { ...window, last };
}
