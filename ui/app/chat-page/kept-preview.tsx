import { atom, useAtom, useAtomValue, useSetAtom } from "jotai";
import { type ReactNode, useCallback, useLayoutEffect, useRef } from "react";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";

/** The element that moves between the places of the preview, always with all that is in it. */
const movedElementAtom = atom<HTMLElement | null>(null);
const previewAtom = atom<ReactNode>(null);
/** Whether a page has a place for the preview at this moment. */
export const isPreviewInPlaceAtom = atom(false);

/** Where a page shows the preview. There is one such place at a time. */
export function PreviewPlace({ appId, children }: { appId: number | null; children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  const moved = useAtomValue(movedElementAtom);
  const setPreview = useSetAtom(previewAtom);
  const setInPlace = useSetAtom(isPreviewInPlaceAtom);
  const setAppId = useSetAtom(previewedAppIdAtom);
  useLayoutEffect(() => setPreview(children), [children, setPreview]);
  useLayoutEffect(() => setAppId(appId), [appId, setAppId]);
  useLayoutEffect(() => {
    const [target, home] = [place.current, moved?.parentElement];
    if (!target || !moved || !home) return undefined;
    move(moved, target);
    setInPlace(true);
    // The app must not notice that nobody sees it. At the end it would be too late to measure: React
    // hides a page that gives way to one that still loads.
    const observer = new ResizeObserver(() => {
      if (target.offsetWidth === 0) return;
      home.style.width = `${target.offsetWidth}px`;
      home.style.height = `${target.offsetHeight}px`;
    });
    observer.observe(target);
    return () => {
      observer.disconnect();
      move(moved, home);
      setInPlace(false);
    };
  }, [moved, setInPlace]);
  return <div ref={place} className="h-full" />;
}

/** A browser without `moveBefore` loads the app's page again. */
function move(element: HTMLElement, parent: HTMLElement): void {
  if ("moveBefore" in parent) parent.moveBefore(element, null);
  else (parent as HTMLElement).append(element);
}

/**
 * Keeps the preview while the user looks at something else, until a page shows that of another app. No
 * page renders it, since it would go with that page.
 */
export function KeptPreview() {
  const [appId, setAppId] = useAtom(previewedAppIdAtom);
  const isInPlace = useAtomValue(isPreviewInPlaceAtom);
  const preview = useAtomValue(previewAtom);
  const setMovedElement = useSetAtom(movedElementAtom);
  const forget = useCallback(
    (deletedId: number) => setAppId((id) => (id === deletedId ? null : id)),
    [setAppId],
  );
  useEntityDeletedHandler("app", forget);
  return (
    <div inert className="invisible fixed top-0 right-full">
      <div ref={setMovedElement} className="h-full">
        {(isInPlace || appId !== null) && preview}
      </div>
    </div>
  );
}
