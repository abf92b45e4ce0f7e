import { useAtomValue, useSetAtom } from "jotai";
import { useCallback } from "react";
import { useAppPreviewUrl } from "#ui/shared/app-run/state-hooks.ts";
import { useOpenModelLink } from "#ui/shared/composed-link.tsx";
import { usePreviewIframeSend } from "#ui/shared/preview/frame/provider.ts";
import { validatePreviewPath } from "#ui/shared/preview/paths.ts";
import { showPreviewModeAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

/** A file or a line in it, such as "/src/App.tsx#L7", is no page. */
const pageOfApp = /^\/(?![^?#]*\.\w+(?:$|[:?#]))/;

/** Models link a page of the app by its path. It opens in the preview, any other address outside. */
export function useOpenLink(): (link: string) => void {
  const appId = useAtomValue(selectedAppIdAtom);
  const preview = useAppPreviewUrl(appId);
  const send = usePreviewIframeSend(appId);
  const showPreviewMode = useSetAtom(showPreviewModeAtom);
  const openModelLink = useOpenModelLink();
  return useCallback(
    (link) => {
      const page = pageOfApp.test(link) ? validatePreviewPath(link) : undefined;
      if (page?.type !== "valid") {
        openModelLink(link);
        return;
      }
      // Also while the app does not run: there the user sees why.
      showPreviewMode("preview");
      if (preview) send({ type: "NAVIGATE", url: new URL(page.path, preview.appUrl).href });
    },
    [preview, send, showPreviewMode, openModelLink],
  );
}
