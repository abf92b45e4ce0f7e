/*
 * Uploads a debug bundle in two steps: the log service is asked for a signed address, then the
 * host process sends the data there. The file name from the first answer becomes the session id.
 */
import { z } from "zod";
import type { SessionDebugBundle } from "#bridge/contracts/debug-bundle.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { helpServices } from "#ui/base/help-services.ts";
import { phrase } from "#ui/base/translations/translator.ts";

const uploadSchema = z.object({ uploadUrl: z.string(), filename: z.string() });
const contentType = "application/json";

/** Hands the bundle to the maker's service; returns the id under which it is found there. */
export async function uploadSessionBundle(bundle: SessionDebugBundle): Promise<string> {
  const answer = await fetch(`${helpServices.logUpload}/generate-upload-url`, {
    method: "POST",
    headers: { "Content-Type": contentType },
    body: JSON.stringify({ extension: "json", contentType }),
  });
  // Only a refused request shows a toast here. Network, parsing and upload errors reach the caller
  // as they are.
  if (!answer.ok) {
    const { statusText } = answer;
    const message = String(phrase("home:shell.help.failedGetUploadUrl", { statusText }));
    showError(message);
    throw new Error(message);
  }
  const { uploadUrl, filename } = uploadSchema.parse(await answer.json());
  await ipcClient.system.uploadToSignedUrl({ url: uploadUrl, contentType, data: bundle });
  // A file name of "abc.json" gives "v2:abc".
  return `v2:${filename.replace(".json", "")}`;
}
