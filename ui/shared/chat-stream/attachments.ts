import type { EncodedAttachment } from "#bridge/shared/chat-turns/request.ts";
import type { ChatAttachment } from "#ui/base/state/composer.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export type { ChatAttachment };

/** One file at a time, so that big ones don't fill the memory together. */
export async function encodeAttachments(
  attachments: readonly ChatAttachment[],
): Promise<EncodedAttachment[]> {
  const encoded: EncodedAttachment[] = [];
  for (const { file, type } of attachments) {
    const data = await readAsDataUrl(file).catch(() => {
      // A folder that was dropped, or a file that has gone since. The browser does not say which.
      const { name } = file;
      throw new Error(String(phrase("chat:transcript.lastTurn.couldNotReadAttachment", { name })));
    });
    encoded.push({ name: file.name, type: file.type, data, attachmentType: type });
  }
  return encoded;
}

export function decodeAttachment({
  name,
  type,
  data,
  attachmentType,
}: EncodedAttachment): ChatAttachment {
  const content = atob(data.slice(data.indexOf(",") + 1));
  // A call for each of the millions of characters, as `Uint8Array.from` makes, takes seconds.
  const bytes = new Uint8Array(content.length);
  for (let index = 0; index < content.length; index++) bytes[index] = content.charCodeAt(index);
  return { file: new File([bytes], name, { type }), type: attachmentType };
}

export function readAsDataUrl(file: File): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const reader = new FileReader();
  reader.addEventListener("load", () => resolve(reader.result as string));
  reader.addEventListener("error", () =>
    // Not translated: a browser always says more itself.
    reject(reader.error ?? new Error(`Could not read "${file.name}".`)),
  );
  reader.readAsDataURL(file);
  return promise;
}
