/// <reference lib="dom" />

/**
 * Our window shows a page that may not reach the web, such as an HTML file, inside of a frame without an
 * origin, whose rules hold for all in it. But no rule covers these connections. Frames that such a page makes
 * run this too, so it gets them from nowhere else.
 */
export function closeWebRtc(): void {
  const [, frameOfWindow] = Array.from(location.ancestorOrigins).toReversed();
  if (frameOfWindow !== "null") return;
  for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection"])
    Reflect.deleteProperty(window, name);
}
