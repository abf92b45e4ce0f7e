import { runningApps } from "./running-apps.ts";

const patienceMs = 5000;

/** Whether the app's development server can hand out a file of code, for which it had printed an error. */
export async function servesCode(appId: number, path: string): Promise<boolean> {
  const address = runningApps.get(appId)?.proxy?.originalUrl;
  if (!address) return false;
  const url = new URL(
    path.split("/").map(encodeURIComponent).join("/"),
    `${new URL(address).origin}/`,
  );
  const answer = await fetch(url, { signal: AbortSignal.timeout(patienceMs) }).catch(() => null);
  await answer?.body?.cancel();
  // For what it does not know, it may answer with the start page.
  return answer?.ok === true && /javascript/.test(answer.headers.get("content-type") ?? "");
}
