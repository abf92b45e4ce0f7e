/*
 * Answers the request to upload a JSON document by sending it with PUT from the host. Both checks
 * run before `send`, so a refused request causes no network traffic.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("upload_handlers");

/** Puts a JSON document to an address that was signed for it. */
export function registerUploadHandlers(send: typeof fetch = fetch): void {
  registerContractHandler(
    systemContracts.uploadToSignedUrl,
    async (_event, { url, contentType, data }) => {
      log.debug("IPC: upload-to-signed-url called");
      if (!url.startsWith("https://"))
        throw new VelkrinStudioError("Invalid signed URL provided", ErrorKind.Validation);
      // One or more characters from space to tilde: an empty type, a line break or an accented
      // letter ends as a validation error before any header is built.
      if (!/^[ -~]+$/.test(contentType))
        throw new VelkrinStudioError("Invalid content type provided", ErrorKind.Validation);

      const { ok, status, statusText } = await send(url, {
        method: "PUT",
        headers: { "Content-Type": contentType },
        body: JSON.stringify(data),
      });
      // `fetch` resolves for a 403 or 500 too, so without this a refused upload would count as
      // done.
      if (!ok) throw new Error(`Upload failed with status ${status}: ${statusText}`);
      log.debug("Successfully uploaded data to signed URL");
    },
  );
  log.debug("Registered upload IPC handlers");
}
