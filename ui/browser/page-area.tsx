import { useEffect, useEffectEvent, useRef } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { mountViewSurface } from "#bridge/window/view-surface/surface.ts";
import { phrase } from "#ui/base/translations/translator.ts";

interface PageAreaProps {
  sessionId: string;
  /** Returns true to keep a key press from the page. */
  takesKey: (event: KeyboardEvent) => boolean;
  onEnd: () => void;
}

// The session may have ended just now.
const ignore = () => {};

/** Shows a session's page for as long as it is mounted, at its own size. */
export function PageArea({ sessionId, ...props }: PageAreaProps) {
  const areaRef = useRef<HTMLDivElement>(null);
  const takesKey = useEffectEvent(props.takesKey);
  const onEnd = useEffectEvent(props.onEnd);

  useEffect(() => {
    const area = areaRef.current;
    if (!area) return undefined;
    const sendBounds = () => {
      const { x, y, width, height } = area.getBoundingClientRect();
      // A side area that is folded away leaves the page as it was: the agent may be working in it.
      if (width > 0 && height > 0)
        ipcClient.browser.setBounds({ sessionId, x, y, width, height }).catch(ignore);
      ipcClient.browser.setVisible({ sessionId, visible: width > 0 && height > 0 }).catch(ignore);
    };
    const observer = new ResizeObserver(sendBounds);
    observer.observe(area);
    const surface = mountViewSurface(area, {
      viewId: sessionId,
      label: String(phrase("home:browser.webPage")),
      takesKey,
      onEnd,
    });
    return () => {
      observer.disconnect();
      surface.remove();
      ipcClient.browser.setVisible({ sessionId, visible: false }).catch(ignore);
    };
  }, [sessionId]);

  return (
    <div ref={areaRef} data-testid="browser-page" className="absolute inset-0 overflow-clip" />
  );
}
