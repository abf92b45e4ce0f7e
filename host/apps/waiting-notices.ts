import { miscEvents } from "#bridge/contracts/misc.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { findApp } from "./app-records.ts";

/** Whoever waits for less needs no explanation. */
const patienceMs = 1500;

/** By app. */
const notices = new Map<number, { work: string; timer: NodeJS.Timeout; isShown: boolean }>();

/** Tells the windows what the operations on an app wait for, as soon as that takes a while. */
export function noticeWaiting(appId: number, work: string | undefined): void {
  const notice = notices.get(appId);
  if (notice?.work === work) return;
  if (notice) {
    clearTimeout(notice.timer);
    notices.delete(appId);
    if (notice.isShown) send(appId, null);
  }
  if (work === undefined) return;
  const timer = setTimeout(() => {
    next.isShown = true;
    send(appId, `${findApp(appId)?.name ?? "The app"} is waiting for ${work} to end.`);
  }, patienceMs);
  const next = { work, timer, isShown: false };
  notices.set(appId, next);
}

function send(appId: number, message: string | null): void {
  broadcastToWindows(miscEvents.appWaiting.channel, { appId, message });
}
