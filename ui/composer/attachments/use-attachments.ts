import { useStore } from "jotai";
import { type DragEvent, useState } from "react";
import { validateAttachmentLimits } from "#ui/shared/chat-stream/attachment-limits.ts";
import {
  readDraftAttachments,
  useDraftAttachments,
  writeDraftAttachments,
} from "#ui/shared/drafts.ts";
import { typeOn } from "#ui/base/main-content.ts";
import { withEntry } from "#ui/base/state/collections.ts";
import type { ChatAttachment } from "#ui/base/state/composer.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

export type AttachmentType = ChatAttachment["type"];
export type Attachments = ReturnType<typeof useAttachments>;

/** Returns false, and says why, if the files are too many or too large beside those attached. */
export function attachFiles(
  store: WindowStateStore,
  chatId: number | null,
  files: readonly File[],
  type: AttachmentType = "chat-context",
): boolean {
  if (!fitLimits(store, chatId, files)) return false;
  const added = files.map((file) => ({ file, type }));
  writeDraftAttachments(store, chatId, [...readDraftAttachments(store, chatId), ...added]);
  return true;
}

function fitLimits(
  store: WindowStateStore,
  chatId: number | null,
  files: readonly File[],
): boolean {
  const attached = readDraftAttachments(store, chatId).map(({ file }) => file);
  const limits = validateAttachmentLimits([...attached, ...files]);
  if (!limits.ok) showError(limits.message);
  return limits.ok;
}

/** The attachments of a chat's composer, or of that of the home screen, and the ways to add to them. */
export function useAttachments(chatId: number | null) {
  const store = useStore();
  const attachments = useDraftAttachments(chatId);
  /** Dropped or pasted, and waiting for the user to choose their type, by chat. */
  const [allPending, setAllPending] = useState<ReadonlyMap<number | null, readonly File[] | null>>(
    new Map(),
  );
  const pendingFiles = allPending.get(chatId) ?? null;
  const setPendingFiles = (files: readonly File[] | null) =>
    setAllPending((all) => withEntry(all, chatId, files));
  const [isDraggingOver, setDraggingOver] = useState(false);

  const addAttachments = (files: readonly File[], type?: AttachmentType) =>
    attachFiles(store, chatId, files, type);
  const offer = (files: readonly File[]) => {
    if (!pendingFiles && files.length > 0 && fitLimits(store, chatId, files))
      setPendingFiles(files);
  };

  return {
    attachments,
    pendingFiles,
    isDraggingOver,
    addAttachments,
    removeAttachment: (index: number) =>
      writeDraftAttachments(store, chatId, readDraftAttachments(store, chatId).toSpliced(index, 1)),
    confirmPendingFiles(type: AttachmentType) {
      if (pendingFiles && addAttachments(pendingFiles, type)) setPendingFiles(null);
    },
    cancelPendingFiles: () => setPendingFiles(null),

    // Dragged text is left to the editor.
    handleDragOver(event: DragEvent) {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      setDraggingOver(!pendingFiles);
    },
    handleDragLeave: () => setDraggingOver(false),
    handleDrop(event: DragEvent) {
      setDraggingOver(false);
      if (!carriesFiles(event)) return;
      event.preventDefault();
      typeOn();
      offer([...event.dataTransfer.files]);
    },
    handlePaste(event: ClipboardEvent) {
      const { clipboardData } = event;
      const files = [...(clipboardData?.files ?? [])];
      const images = files.filter(({ type }) => type.startsWith("image/"));
      if (images.length === 0 || holdsCells(clipboardData)) return;
      event.preventDefault();
      offer(namePastedImages(images));
    },
  };
}

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

/** Spreadsheet programs add a picture of the copied cells, which is not what the user has in mind. */
const holdsCells = (clipboard: DataTransfer | null) =>
  Boolean(clipboard?.getData("text/plain") && /<table\b/i.test(clipboard.getData("text/html")));

/** The clipboard calls every image "image.png". */
function namePastedImages(images: readonly File[]): File[] {
  const stamp = new Date().toISOString().replaceAll(/[:.]/g, "-");
  return images.map((image, index) => {
    const number = images.length > 1 ? `-${index + 1}` : "";
    const ending = image.type.split("/")[1] || "png";
    return new File([image], `pasted-image-${stamp}${number}.${ending}`, { type: image.type });
  });
}
