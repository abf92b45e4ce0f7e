/*
 * Checks picked files against the shared attachment limits and returns either their total size or
 * the first problem found, as a code with a translated message. The number of files is checked
 * first, then each file in order; an empty list passes with 0 bytes.
 */
import {
  attachmentLimits,
  attachmentMessages,
  inMebibytes,
  quoted,
} from "#bridge/shared/attachment-limits.ts";
import { phrase } from "#ui/base/translations/translator.ts";

type AttachmentCheck =
  | { ok: true; totalBytes: number }
  | {
      ok: false;
      code: "too-many-files" | "invalid-file-size" | "file-too-large" | "total-too-large";
      message: string;
    };

/** Finds what keeps picked files from being attached. The host checks again what is sent. */
export function validateAttachmentLimits(
  files: readonly { name: string; size: number }[],
): AttachmentCheck {
  const { files: mostFiles, bytesPerFile, bytesTogether } = attachmentLimits;
  if (files.length > mostFiles)
    return {
      ok: false,
      code: "too-many-files",
      message: String(phrase("home:machines.attachments.tooMany", { limit: mostFiles })),
    };

  let totalBytes = 0;
  for (const { name, size } of files) {
    // Must precede the comparisons below: NaN is never greater than a limit, so it would slip
    // through and spoil the sum.
    if (!Number.isSafeInteger(size) || size < 0) {
      const message = attachmentMessages.unknownSize(name);
      return { ok: false, code: "invalid-file-size", message };
    }
    // A file of exactly the limit is accepted.
    if (size > bytesPerFile) {
      const message = String(
        phrase("home:machines.attachments.tooLarge", {
          name: quoted(name),
          size: inMebibytes(size),
          limit: inMebibytes(bytesPerFile),
        }),
      );
      return { ok: false, code: "file-too-large", message };
    }
    // Added after the file's own check, so a single oversized file is reported as such and not as
    // a total.
    totalBytes += size;
    if (totalBytes > bytesTogether) {
      const message = String(
        phrase("home:machines.attachments.togetherTooLarge", {
          size: inMebibytes(totalBytes),
          limit: inMebibytes(bytesTogether),
        }),
      );
      return { ok: false, code: "total-too-large", message };
    }
  }
  return { ok: true, totalBytes };
}
