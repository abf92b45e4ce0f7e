import { useLayoutEffect } from "react";
import type { ZoomLevel } from "#bridge/shared/settings-record.ts";
import "#bridge/window/host-bridge.ts";

/** Shows the page at the given size, in percent, and from the next load on at once. */
export function usePageZoom(level: ZoomLevel = "100"): void {
  useLayoutEffect(() => {
    localStorage.setItem("zoom", level);
    const zoom = globalThis.hostBridge?.zoom;
    zoom?.setZoomFactor(Number(level) / 100);
    return () => zoom?.setZoomFactor(1);
  }, [level]);
}
