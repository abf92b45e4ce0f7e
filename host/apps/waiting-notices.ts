import type { z } from "zod";
import { miscEvents } from "#bridge/contracts/misc.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { findApp } from "./app-records.ts";
import { describeLongOperation, endsWithServer } from "./long-operations.ts";

/** Whoever waits for less needs no explanation. */
const patienceMs = 1500;

/** By app. */
const notices = new Map<number, { operation: string; timer: NodeJS.Timeout; isShown: boolean }>();

/** Tells the windows what the operations on an app wait for, as soon as that takes a while. */
export function noticeWaiting(appId: number, operation: string | undefined): void {
  const notice = notices.get(appId);
  if (notice?.operation === operation) return;
  if (notice) {
    clearTimeout(notice.timer);
    notices.delete(appId);
    if (notice.isShown) send({ appId, message: null });
  }
  if (operation === undefined) return;
  const timer = setTimeout(() => {
    next.isShown = true;
    const name = findApp(appId)?.name ?? "The app";
    const message = `${name} is waiting for ${describeLongOperation(operation)} to end.`;
    send({ appId, message, endsWithServer: endsWithServer(operation) });
  }, patienceMs);
  const next = { operation, timer, isShown: false };
  notices.set(appId, next);
}

function send(notice: z.output<typeof miscEvents.appWaiting.payload>): void {
  broadcastToWindows(miscEvents.appWaiting.channel, notice);
}
