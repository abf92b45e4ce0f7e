import { useEffect } from "react";
import { toast } from "sonner";
import { miscEvents } from "#bridge/contracts/misc.ts";
import { createEventClient } from "#bridge/window/clients.ts";
import { Toast } from "#ui/kit/toast.tsx";

const misc = createEventClient(miscEvents);

/** Says what a button that seems stuck is waiting for, until it goes on. */
export function useWaitingNotices(): void {
  useEffect(
    () =>
      misc.onAppWaiting(({ appId, message }) => {
        const id = `app-waiting-${appId}`;
        if (message === null) toast.dismiss(id);
        else {
          const view = (
            <Toast variant="busy" onClose={() => toast.dismiss(id)}>
              {message}
            </Toast>
          );
          toast.custom(() => view, { id, duration: Infinity });
        }
      }),
    [],
  );
}
