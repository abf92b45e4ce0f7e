import { realpathSync, statSync } from "node:fs";
import { basename, dirname, resolve } from "node:path";
import { validationError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { isSecretPath, maskSecrets } from "#host/base/secret-files.ts";
import { type RunningApp, runningApps } from "#host/runner/servers/running-apps.ts";

const loopback = /^(localhost|127\.0\.0\.1|\[::1\])$/;

const addressesOf = ({ proxy }: RunningApp) =>
  [proxy?.url, proxy?.originalUrl].flatMap((one) => (one ? URL.parse(one) : null) ?? []);

/** Whether a page belongs to the app's preview, also under another name of this machine. */
export function isPreviewOf(appId: number, { hostname, port }: URL): boolean {
  const run = runningApps.get(appId);
  if (!run || !loopback.test(hostname)) return false;
  return addressesOf(run).some((one) => loopback.test(one.hostname) && one.port === port);
}

/**
 * Whether the model may press and change what it likes on a page of its own app. Only in agent mode, where it writes
 * the scripts of that page anyway: in any other, the user expects all rows of the app's database to stay.
 */
export const mayTryOut = (page: URL, call: { appId: number; chatMode: string }): boolean =>
  call.chatMode === "local-agent" && isPreviewOf(call.appId, page);

/** A page runs these, so it may well hold a text that looks like a key. */
const code = /\.([cm]?[jt]sx?|css|html?|svelte|vue|wasm)$/i;
const page = /\.html?$/i;

/** Under such an address a server looks up a module by any name that its own settings give it. */
const moduleByName = /(^|\/)@id\//;

/**
 * The file with secrets that a running app's server would send. Development servers hand out whatever
 * lies in the project's folder, though no page asks for it. What a page only runs, nobody reads.
 */
export async function findServedSecret(
  { port, pathname }: URL,
  { isRead }: { isRead: boolean },
): Promise<string | undefined> {
  const harmless = isRead ? page : code;
  for (const [appId, run] of runningApps) {
    if (run.mode === "cloud" || !addressesOf(run).some((one) => one.port === port)) continue;
    if (isRead && moduleByName.test(decodePath(pathname))) return pathname;
    const folder = folderOfApp(appId);
    const file = findServedFile(folder, pathname);
    if (file === undefined) continue;
    // The server follows a link, whatever its name is and wherever it leads.
    const place = realpathSync(resolve(folder, file));
    if ([file, place].some(isSecretPath)) return file;
    const text = harmless.test(place)
      ? ""
      : await readProjectText(dirname(place), basename(place)).catch(() => "");
    if (text && maskSecrets(text) !== text) return file;
  }
  return undefined;
}

/** Servers find a module without its ending, and that of a folder by the folder's name. */
const moduleEndings = ["", "/index"].flatMap((name) =>
  ["", ".mjs", ".js", ".mts", ".ts", ".jsx", ".tsx", ".json"].map((ending) => name + ending),
);

/**
 * The path may begin with the app's base path, or name the file by its whole place on the disk. So a server
 * also sends those of the other projects in a workspace.
 */
function findServedFile(folder: string, pathname: string): string | undefined {
  const names = decodePath(pathname).split(/[\\/]/).filter(Boolean);
  const paths = names.map((_, index) => names.slice(index).join("/"));
  return paths
    .flatMap((path) => [path, `public/${path}`, `/${path}`])
    .flatMap((path) => moduleEndings.map((ending) => path + ending))
    .find((path) => statSync(resolve(folder, path), { throwIfNoEntry: false })?.isFile());
}

function decodePath(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

export async function assertNoServedSecret(url: URL): Promise<void> {
  const file = await findServedSecret(url, { isRead: true });
  if (file !== undefined)
    throw validationError(`${file} may hold secrets. read_file shows a file without them`);
}
