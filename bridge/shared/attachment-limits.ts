/**
 * Measures the base64 data URLs attached to a chat turn and words the refusals. The checks run
 * from cheap to costly: the number of files, the raw length of a string, its form as a data URL,
 * then its decoded size and the running total. The first failure ends the search, so a result
 * holds either one refusal or the total of the whole list. Sizes are computed from lengths; no
 * payload is decoded.
 */
const mebibyte = 1024 * 1024;

/** What a chat turn may carry; each limit itself is still allowed. */
export const attachmentLimits = {
  files: 10,
  bytesPerFile: 10 * mebibyte,
  bytesTogether: 25 * mebibyte,
};

const base64Marker = ";base64,";
const markerPosition = { min: "data:".length, max: 1024 };
/**
 * The longest string that can still hold a file at the limit: 10485760 bytes need 3495254 groups
 * of 4 characters, which makes 13981016, plus 1032 for the longest header.
 */
const maxDataUrlLength =
  markerPosition.max + base64Marker.length + 4 * Math.ceil(attachmentLimits.bytesPerFile / 3);

/** Why the host refuses what is sent. */
export const attachmentMessages = {
  tooManyFiles: () => `You can attach up to ${attachmentLimits.files} files at a time.`,
  fileTooLong: (name: string) =>
    `${quoted(name)} exceeds the ${inMebibytes(attachmentLimits.bytesPerFile)} attachment limit.`,
  fileTooLarge: (name: string, bytes: number) =>
    `${quoted(name)} is ${inMebibytes(bytes)}. Each attachment must be ${inMebibytes(attachmentLimits.bytesPerFile)} or smaller.`,
  unknownSize: (name: string) => `Could not determine the size of ${quoted(name)}.`,
  invalidDataUrl: (name: string) => `${quoted(name)} is not a valid base64 attachment.`,
  totalTooLarge: (bytes: number) =>
    `Attachments total ${inMebibytes(bytes)}. The combined limit is ${inMebibytes(attachmentLimits.bytesTogether)}.`,
};

export function quoted(name: string): string {
  return `"${name.trim() || "Unnamed attachment"}"`;
}

export function inMebibytes(bytes: number): string {
  const size = bytes / mebibyte;
  return `${Number.isInteger(size) ? size : size.toFixed(1)} MiB`;
}

export type Base64DataUrlInspection =
  | { ok: false }
  | { ok: true; decodedBytes: number; payloadStart: number };

/** Measures a base64 data URL without decoding or copying it. */
export function inspectBase64DataUrl(dataUrl: string): Base64DataUrlInspection {
  const marker = dataUrl.startsWith("data:") ? dataUrl.indexOf(base64Marker) : -1;
  const payloadStart = marker + base64Marker.length;
  // A missing prefix or marker gives -1, which fails the minimum. The first comma must be the
  // marker's own, so a header with an earlier comma is refused.
  if (
    marker < markerPosition.min ||
    marker > markerPosition.max ||
    dataUrl.indexOf(",") !== payloadStart - 1
  )
    return { ok: false };

  const payloadLength = dataUrl.length - payloadStart;
  const padding = dataUrl.endsWith("==") ? 2 : dataUrl.endsWith("=") ? 1 : 0;
  const foreignCharacter = /[^A-Za-z0-9+/]/g;
  // With the g flag, exec starts here; from 0 it would stop at the colon of the header.
  foreignCharacter.lastIndex = payloadStart;
  const dataEnd = foreignCharacter.exec(dataUrl)?.index ?? dataUrl.length;
  // Padding must be the first thing outside the alphabet. "aGk=" has 4 characters, 1 of them
  // padding, so it measures 3 - 1 = 2 bytes; an empty payload passes with 0.
  if (payloadLength % 4 !== 0 || dataEnd !== dataUrl.length - padding) return { ok: false };
  return { ok: true, decodedBytes: (payloadLength / 4) * 3 - padding, payloadStart };
}

interface AttachmentRefusal {
  ok: false;
  code: "too-many-files" | "file-too-large" | "invalid-data-url" | "total-too-large";
  message: string;
}
export type AttachmentLimitResult = { ok: true; totalBytes: number } | AttachmentRefusal;

const refuse = (code: AttachmentRefusal["code"], message: string): AttachmentRefusal => ({
  ok: false,
  code,
  message,
});

/** Finds the first attachment that a chat turn may not carry. */
export function validateAttachmentLimits(
  attachments: readonly { name: string; data: string }[],
): AttachmentLimitResult {
  const { files, bytesPerFile, bytesTogether } = attachmentLimits;
  if (attachments.length > files)
    return refuse("too-many-files", attachmentMessages.tooManyFiles());

  let totalBytes = 0;
  for (const { name, data } of attachments) {
    // Comes before the inspection so that an overlong string is not scanned. Its decoded size is
    // then unknown, and the message gives only the limit.
    if (data.length > maxDataUrlLength)
      return refuse("file-too-large", attachmentMessages.fileTooLong(name));
    const inspection = inspectBase64DataUrl(data);
    if (!inspection.ok) return refuse("invalid-data-url", attachmentMessages.invalidDataUrl(name));
    // Still needed after the length check: a short header leaves room for a payload over the
    // limit.
    if (inspection.decodedBytes > bytesPerFile)
      return refuse(
        "file-too-large",
        attachmentMessages.fileTooLarge(name, inspection.decodedBytes),
      );
    totalBytes += inspection.decodedBytes;
    if (totalBytes > bytesTogether)
      return refuse("total-too-large", attachmentMessages.totalTooLarge(totalBytes));
  }
  return { ok: true, totalBytes };
}
