import { ownRequest, pictureFileTimeoutMs } from "#bridge/shared/preview-page/own-request.ts";

/** Loads what a picture needs: it is drawn without access to any file. */
export async function loadFile(url: string): Promise<Response> {
  const response = await fetch(url, {
    ...ownRequest,
    signal: AbortSignal.timeout(pictureFileTimeoutMs),
  });
  if (!response.ok) throw new Error(`No ${url} here`);
  return response;
}

/** Loads a file as an address that holds all of it. */
export async function loadDataUrl(url: string): Promise<string> {
  const file = await (await loadFile(url)).blob();
  const reader = new FileReader();
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  reader.addEventListener("load", () => resolve(reader.result));
  reader.addEventListener("error", () => reject(reader.error));
  reader.readAsDataURL(file);
  return String(await promise);
}
