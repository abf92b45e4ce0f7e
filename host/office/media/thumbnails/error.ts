import { RefusedRequest } from "#host/apps/protocols/answers.ts";

/** The media protocol responds with its status and message. */
export class MediaThumbnailError extends RefusedRequest {
  override readonly name = "MediaThumbnailError";
}
