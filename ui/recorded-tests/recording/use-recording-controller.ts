/*
 * Builds one recording controller per previewed app and connects it to the preview frame. Commands
 * go out through `postMessage` to the app's origin, and recorder and sign-in messages come back
 * through `receive` if they have that same origin. The controller lives as long as the app id, the
 * store and the two managers stay the same.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect, useMemo, useState } from "react";
import type { PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { usePreviewIframeManager } from "#ui/shared/preview/frame/provider.ts";
import { usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { previewIframeElementAtom } from "#ui/shared/preview/state.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { RecordingController } from "./controller.ts";
import { pendingRecordingStartAtom } from "./state.ts";

/** The controller of the previewed app. `reloadKey` grows when it needs a new preview frame. */
export function useRecordingController() {
  const store = useStore();
  const appId = useAtomValue(previewedAppIdAtom);
  const runs = useAppRunRemoteManager();
  const frames = usePreviewIframeManager();
  const [reloadKey, setReloadKey] = useState(0);

  const recording = useMemo(() => {
    if (appId === null) return undefined;
    // Read anew at each call, so a changed address needs no new controller. Without a valid
    // address `URL.parse` gives null: nothing is posted then, and no origin counts as the app's
    // own.
    const appUrl = () => URL.parse(runs.getSnapshot(appId).url?.appUrl ?? "");
    const controller = new RecordingController(appId, store, {
      post(command) {
        // Named, so that a page of another site in the frame gets neither token nor password.
        const origin = appUrl()?.origin;
        if (origin)
          store.get(previewIframeElementAtom)?.contentWindow?.postMessage(command, origin);
      },
      reload(options) {
        // A controller may still ask for this after the user has moved to another app, whose frame
        // must not be reloaded.
        if (store.get(previewedAppIdAtom) !== appId) return;
        const url = options?.atHome && appUrl()?.href;
        if (url) frames.send(appId, { type: "NAVIGATE", url });
        // Grows even when there is no address to navigate to. The updater form keeps `reloadKey`
        // out of the memo's dependencies, where each reload would create a new controller.
        setReloadKey((key) => key + 1);
      },
      size() {
        const { clientWidth: width = 0, clientHeight: height = 0 } =
          store.get(previewIframeElementAtom) ?? {};
        // A missing frame counts as 0 by 0, and a frame without layout measures that too; neither
        // is a usable size.
        return width > 0 && height > 0 ? { width, height } : undefined;
      },
    });
    return { controller, isOwnOrigin: (origin: string) => origin === appUrl()?.origin };
  }, [appId, store, runs, frames]);

  const controller = recording?.controller;
  // What `connect` returns serves as the clean-up, run when the controller is replaced or the
  // component unmounts.
  useEffect(() => controller?.connect(), [controller]);
  // On leaving the app, its unconfirmed start is dropped; one that already belongs to another app
  // stays.
  useEffect(
    () => () =>
      store.set(pendingRecordingStartAtom, (start) => (start?.appId === appId ? null : start)),
    [store, appId],
  );

  const receive = (message: PageMessage) => controller?.receive(message);
  usePreviewPageMessages(
    {
      "velkrin-studio-recorder-action": receive,
      "velkrin-studio-recorder-initialized": receive,
      "velkrin-studio-recorder-flushed": receive,
      "velkrin-studio-auth-bootstrap-ready": receive,
      "velkrin-studio-auth-ready": receive,
    },
    (origin) => recording?.isOwnOrigin(origin) === true,
  );
  return { appId, controller, reloadKey };
}
