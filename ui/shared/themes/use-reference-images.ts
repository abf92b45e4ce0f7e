import { useEffect, useRef, useState } from "react";
import { countOf } from "#bridge/shared/count-of.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { readAsDataUrl } from "#ui/machines/chat-stream/attachments.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

export interface ThemeSourceImage {
  /** Of the host's temporary copy. */
  path: string;
  /** An object URL of the same file. */
  preview: string;
}

export const maxThemeImages = 5;
const mebibyte = 1024 * 1024;
const maxThemeImageBytes = 10 * mebibyte;

/** The screenshots from which a theme is generated. The host's copies go when the view does. */
export function useReferenceImages() {
  const [images, setImages] = useState<readonly ThemeSourceImage[]>([]);
  const [isUploading, setUploading] = useState(false);
  /** Null once the view is gone. */
  const held = useRef<Set<ThemeSourceImage>>(null);

  useEffect(() => {
    const uploads = new Set<ThemeSourceImage>();
    held.current = uploads;
    return () => {
      held.current = null;
      cleanUp([...uploads]).catch(() => {});
    };
  }, []);

  const upload = async (files: readonly File[]) => {
    const room = maxThemeImages - images.length;
    if (files.length > room) showError(overflowMessage(room, files.length - room));
    setUploading(true);
    const batch = (await Promise.all(files.slice(0, room).map(uploadImage))).flat();
    setUploading(false);
    if (!held.current) await cleanUp(batch).catch(() => {});
    for (const image of batch) held.current?.add(image);
    setImages((list) => [...list, ...batch]);
  };

  const remove = async (image: ThemeSourceImage) => {
    held.current?.delete(image);
    await cleanUp([image]).catch(() => showError("Failed to cleanup temporary image files"));
    setImages((list) => list.filter((other) => other !== image));
  };

  return { images, isUploading, upload, remove };
}

function overflowMessage(room: number, skipped: number): string {
  if (room === 0) return `Maximum ${maxThemeImages} images allowed`;
  return `Only ${countOf(room, "image")} can be added. ${skipped} file${skipped === 1 ? " was" : "s were"} skipped.`;
}

function refusalOf({ name, type, size }: File): string | null {
  if (!type.startsWith("image/"))
    return `Please upload only image files. "${name}" is not a valid image.`;
  if (size > maxThemeImageBytes)
    return `File "${name}" exceeds 10MB limit (${(size / mebibyte).toFixed(1)}MB)`;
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
    const [, data] = (await readAsDataUrl(file)).split(",");
    if (!data) throw new Error("Failed to extract image data");
    const { path } = await ipcClient.template.saveThemeImage({ data, filename: file.name });
    return [{ path, preview: URL.createObjectURL(file) }];
  } catch (error) {
    showError(`Error processing "${file.name}": ${errorMessage(error) || "Unknown error"}`);
    return [];
  }
}

async function cleanUp(images: readonly ThemeSourceImage[]): Promise<void> {
  for (const { preview } of images) URL.revokeObjectURL(preview);
  if (images.length > 0)
    await ipcClient.template.cleanupThemeImages({ paths: images.map(({ path }) => path) });
}
