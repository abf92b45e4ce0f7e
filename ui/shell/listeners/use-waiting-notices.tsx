/*
 * Turns the host's reports of waiting apps into toasts that stay until the wait is over.
 */
import { useEffect } from "react";
import { toast } from "sonner";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

/** Says what a button that seems stuck is waiting for, until it goes on. */
export function useWaitingNotices(): void {
  useEffect(
    () =>
      ipcClient.events.misc.onAppWaiting(({ appId, message, endsWithServer }) => {
        // The id ties the events of one app together: for app 1 it is "app-waiting-1", so a later
        // message replaces the toast instead of adding one, and a null message finds it to close
        // it.
        const id = `app-waiting-${appId}`;
        if (message === null) toast.dismiss(id);
        else {
          const view = (
            <Toast variant="busy" onClose={() => toast.dismiss(id)}>
              <p>{message}</p>
              {endsWithServer && (
                <Button
                  variant="line"
                  size="sm"
                  className="mt-2 block"
                  onClick={() => void ipcClient.app.stopApp({ appId }).catch(showError)}
                >
                  {String(phrase("home:shell.listeners.stopApp"))}
                </Button>
              )}
            </Toast>
          );
          // Nobody knows how long the wait lasts, so the toast has no time limit.
          toast.custom(() => view, { id, duration: Infinity });
        }
      }),
    [],
  );
}
