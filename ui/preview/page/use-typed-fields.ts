import { useStore } from "jotai";
import {
  type HistoryEffect,
  type TypedPage,
  typedPageSchema,
} from "#bridge/shared/preview-page/messages.ts";
import { usePreviewIframeManager } from "#ui/shared/preview/frame/provider.ts";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { previewIframeElementAtom } from "#ui/shared/preview/state.ts";

/** By app, what stood in the fields of its last page, and where that was scrolled to. */
const typedPages = new Map<number, TypedPage>();
/** The app whose last page had the focus when it was replaced. */
let focusedAppId: number | null = null;

/** To be called while the frame is still in the document. */
export function noteFocusOf(appId: number, frame: HTMLIFrameElement | null): void {
  focusedAppId = frame !== null && document.activeElement === frame ? appId : null;
}

/** A server such as Vite's has its pages load themselves anew. A later reload is the app's own. */
const longestReloadMs = 4_000;

/**
 * Gives a page that comes because its app has changed, or because the user comes back from another app,
 * what he has typed in the former one, and its place. Where he has sent a form or loads the page anew
 * himself, he expects empty fields.
 */
export function useTypedFields(appId: number) {
  const store = useStore();
  const frames = usePreviewIframeManager();
  const post = usePostToPreviewPage();
  usePreviewPageMessages({
    "morvint-page-keeps-fields"({ port }) {
      port.addEventListener("message", ({ data }: MessageEvent<unknown>) => {
        const page = typedPageSchema.safeParse(data).data;
        if (page) typedPages.set(appId, page);
      });
      port.start();
    },
  });

  return function fillFields(url: string, historyEffect: HistoryEffect): void {
    const page = typedPages.get(appId);
    if (!page) return;
    const reloadsItself =
      historyEffect === "replace" && frames.msSinceUpdate(appId) < longestReloadMs;
    const { url: formerUrl, goesOn, ...former } = page;
    const isKept = frames.getSnapshot(appId).keepsFields || reloadsItself || goesOn;
    if (!isKept || formerUrl !== url) {
      typedPages.delete(appId);
      return;
    }
    if (
      former.fields.length > 0 &&
      focusedAppId === appId &&
      document.activeElement === document.body
    )
      store.get(previewIframeElementAtom)?.focus();
    post({ type: "morvint-fill-fields", ...former });
  };
}
