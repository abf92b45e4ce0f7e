import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { db } from "./database/index.ts";
import { getUserDataPath } from "./user-data.ts";

const log = createLogger("preview-origins");

const notesFolder = () => join(getUserDataPath(), "previews");

/** The servers of an app read it through `assets/admit-preview.cjs`. */
export const previewOriginsFile = (appId: number): string => join(notesFolder(), `${appId}`);

/** `usual` is where the page would be without us, and where the app's APIs expect it; `others`, where it is. */
export function notePreviewOrigins(appId: number, usual: string, others: string[]): void {
  const file = previewOriginsFile(appId);
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, [usual, ...others].join(" "));
  } catch (error) {
    log.warn(`APIs of app ${appId} may refuse its preview:`, error);
  }
}

/** For the server of each app that is shown: the origin of its preview. */
export const shownServers = new Map<string, string>();

/**
 * An app that sends its user elsewhere, as to pay or to sign in, names its own server as the place to return to. The
 * page would lack there what it has stored in the preview, and the preview what it stores there.
 */
export function findPreviewedPage(document: { url: string; referrer: string }): string | null {
  const { origin, pathname, search } = new URL(document.url);
  const preview = shownServers.get(origin);
  const from = URL.parse(document.referrer)?.origin;
  // An app that insists on its usual address would go there again and again.
  return preview === undefined || from === preview || from === origin
    ? null
    : preview + pathname + search;
}

/**
 * Where an app's page is, and so what it has stored in the browser, depends on the app's number. A new database, or an
 * earlier copy in its place, would give new apps the numbers of others, and with them their entries.
 */
export function skipPreviewedNumbers(): void {
  const notes = existsSync(notesFolder()) ? readdirSync(notesFolder()) : [];
  const last = Math.max(0, ...notes.map(Number).filter(Number.isInteger));
  const sequence = db.$client.prepare(
    "UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = 'apps'",
  );
  if (sequence.run(last).changes > 0) return;
  db.$client.prepare("INSERT INTO sqlite_sequence (name, seq) VALUES ('apps', ?)").run(last);
}
