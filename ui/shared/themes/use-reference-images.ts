/*
 * Checks chosen files, has the host save a temporary copy of each and keeps the copy's path
 * together with a preview URL. The state list is what the view shows, while the set in held
 * records which copies still need deleting when the view goes. A file that fails reports itself by
 * a toast and yields nothing, so the others of its batch go on.
 */
import { useEffect, useRef, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { readAsDataUrl } from "../chat-stream/attachments.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

export interface ThemeSourceImage {
  /** Where the host's temporary copy is. */
  path: string;
  /** An object URL of the same file. */
  preview: string;
}

export const maxThemeImages = 5;
const mebibyte = 1024 * 1024;
const maxThemeImageBytes = 10 * mebibyte;

/** The screenshots from which a theme is generated. The host's copies go when the view does. */
export function useReferenceImages() {
  const { t } = useTranslator("home");
  const [images, setImages] = useState<readonly ThemeSourceImage[]>([]);
  const [isUploading, setUploading] = useState(false);
  /** Null once the view is gone. */
  const held = useRef<Set<ThemeSourceImage>>(null);

  useEffect(() => {
    // The cleanup keeps its own hold on this set, so it can still list the copies after held has
    // been emptied.
    const uploads = new Set<ThemeSourceImage>();
    held.current = uploads;
    return () => {
      // Tells an upload still under way that the view is gone, so that it deletes its own batch.
      held.current = null;
      cleanUp([...uploads]).catch(() => {});
    };
  }, []);

  const upload = async (files: readonly File[]) => {
    // With 3 images present and 4 files chosen, room is 2: the first two are uploaded and the
    // message counts 2 as skipped.
    const room = maxThemeImages - images.length;
    if (files.length > room) showError(overflowMessage(room, files.length - room));
    setUploading(true);
    const batch = (await Promise.all(files.slice(0, room).map(uploadImage))).flat();
    setUploading(false);
    // These images were not in the set when the view went, so its cleanup missed them and they are
    // deleted here.
    if (!held.current) await cleanUp(batch).catch(() => {});
    for (const image of batch) held.current?.add(image);
    setImages((list) => [...list, ...batch]);
  };

  const remove = async (image: ThemeSourceImage) => {
    // Leaves the set before the host is asked, so that a view closing meanwhile does not request
    // the same deletion again.
    held.current?.delete(image);
    // A failed deletion shows a toast, but the image still leaves the list below.
    await cleanUp([image]).catch(() => showError(t("shared.themes.failedCleanupTemporaryImage")));
    setImages((list) => list.filter((other) => other !== image));
  };

  return { images, isUploading, upload, remove };
}

function overflowMessage(room: number, skipped: number): Phrase {
  if (room === 0) return phrase("home:shared.themes.maximumImagesAllowed", { max: maxThemeImages });
  return phrase("home:shared.themes.filesSkipped", {
    room: phrase("home:shared.themes.onlyRoomFor", { count: room }),
    count: skipped,
  });
}

function refusalOf({ name, type, size }: File): Phrase | null {
  if (!type.startsWith("image/"))
    return phrase("home:shared.themes.pleaseUploadOnlyImage", { name });
  // The limit itself is allowed: exactly 10 mebibytes pass, one byte more is refused.
  if (size > maxThemeImageBytes)
    return phrase("home:shared.themes.fileExceeds10mbLimit", {
      name,
      size: (size / mebibyte).toFixed(1),
    });
  return null;
}

/** Empty when the file is refused, which shows as a toast. */
async function uploadImage(file: File): Promise<ThemeSourceImage[]> {
  const refusal = refusalOf(file);
  if (refusal) {
    showError(refusal);
    return [];
  }
  try {
    // A data URL such as "data:image/png;base64,AAAA" is split at its comma, and only "AAAA" goes
    // to the host. Without that part the file counts as failed.
    const [, data] = (await readAsDataUrl(file)).split(",");
    if (!data) throw new Error(String(phrase("home:shared.themes.failedExtractImageData")));
    const { path } = await ipcClient.template.saveThemeImage({ data, filename: file.name });
    return [{ path, preview: URL.createObjectURL(file) }];
  } catch (error) {
    showError(
      phrase("home:shared.themes.processingFailed", {
        name: file.name,
        error: errorMessage(error) || phrase("home:shared.themes.unknownError"),
      }),
    );
    return [];
  }
}

async function cleanUp(images: readonly ThemeSourceImage[]): Promise<void> {
  // An object URL keeps its file in memory until it is revoked. This happens before the host call,
  // so it is done even if that call fails.
  for (const { preview } of images) URL.revokeObjectURL(preview);
  if (images.length > 0)
    await ipcClient.template.cleanupThemeImages({ paths: images.map(({ path }) => path) });
}
