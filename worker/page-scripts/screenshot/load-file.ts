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
