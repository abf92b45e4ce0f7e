/*
 * Shows the attached files of a composer as a row of removable chips, each with the icon of its
 * attachment type, a thumbnail and the file name. The list belongs to the caller: a chip reports
 * only its position. Images that the browser fails to draw fall back to the icon used for other
 * files.
 */
import { FileText, X } from "lucide-react";
import { useState } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Picture } from "#ui/kit/picture.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import type { ChatAttachment } from "#ui/base/state/composer.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Chip, ChipList } from "../chip.tsx";
import { attachmentTypes } from "./attachment-types.tsx";

interface AttachmentChipsProps {
  attachments: readonly ChatAttachment[];
  /**
   * The index is a position in the attachments passed in, so it must be applied to that same list.
   */
  onRemove: (index: number) => void;
}

export function AttachmentChips({ attachments, onRemove }: AttachmentChipsProps) {
  const { t } = useTranslator("chat");
  if (attachments.length === 0) return null;
  // Sizes are given in units of 1024 bytes with one decimal: 1536 bytes become "1.5".
  return (
    <ChipList aria-label={t("composer.attachments.attachmentsLabel")} className="px-3 pt-2">
      {attachments.map(({ file, type }, index) => (
        <Chip
          key={index}
          title={t("composer.attachments.kb", {
            name: file.name,
            value: (file.size / 1024).toFixed(1),
          })}
        >
          {attachmentTypes[type].icon}
          <AttachmentThumbnail file={file} />
          <span className="max-w-[120px] truncate">{file.name}</span>
          <IconButton size="xs" label={t("removeAttachment")} onClick={() => onRemove(index)}>
            <X />
          </IconButton>
        </Chip>
      ))}
    </ChipList>
  );
}

function AttachmentThumbnail({ file }: { file: File }) {
  // Such as a photo of an iPhone, which most browsers can't show.
  const [unshowable, setUnshowable] = useState<File>();
  // The file is compared, rather than a flag kept, because chips are keyed by index. After a
  // removal this component may receive the next file, which must get its own try at being shown.
  if (!file.type.startsWith("image/") || file === unshowable)
    return <FileText className="text-2" />;
  const preview = <Picture src={file} className="my-1 max-h-[200px] max-w-menu object-contain" />;
  return (
    <Tooltip side="top" text={preview}>
      <span className="size-12">
        <Picture
          src={file}
          alt={file.name}
          className="size-full rounded-1 object-cover"
          onError={() => setUnshowable(file)}
        />
      </span>
    </Tooltip>
  );
}
