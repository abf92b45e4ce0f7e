import { Paperclip } from "lucide-react";
import { useRef } from "react";
import { MenuItem, SubMenu } from "#ui/kit/menu.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { attachmentTypeOrder, attachmentTypes } from "./attachment-types.tsx";
import type { AttachmentType } from "./use-attachments.ts";

const acceptedEndings = ".jpg,.jpeg,.png,.gif,.webp,.txt,.md,.js,.ts,.html,.css,.json,.csv";

/**
 * Returns the "Attach files" submenu and its file inputs. The inputs belong outside the menu, which
 * may close while the system's file dialog is open.
 */
export function useAttachFileMenu(onFileSelect: (files: File[], type: AttachmentType) => void) {
  const { t } = useTranslator("chat");
  const inputs = useRef(new Map<AttachmentType, HTMLInputElement | null>());
  // The files belong to the chat in which they were asked for, whichever shows once they are chosen.
  const takeFilesRef = useRef(onFileSelect);

  const submenu = (
    <SubMenu icon={<Paperclip />} label={t("attachFiles")}>
      {attachmentTypeOrder.map((type) => (
        <MenuItem
          key={type}
          icon={attachmentTypes[type].icon}
          title={t(attachmentTypes[type].example)}
          onClick={() => {
            takeFilesRef.current = onFileSelect;
            inputs.current.get(type)?.click();
          }}
        >
          {t(attachmentTypes[type].title)}
        </MenuItem>
      ))}
    </SubMenu>
  );

  const fileInputs = attachmentTypeOrder.map((type) => (
    <input
      key={type}
      ref={(input) => void inputs.current.set(type, input)}
      data-testid={`${type}-file-input`}
      type="file"
      hidden
      multiple
      accept={acceptedEndings}
      onChange={({ currentTarget: input }) => {
        if (input.files?.length) takeFilesRef.current([...input.files], type);
        // Otherwise choosing the same file again is no change.
        input.value = "";
      }}
    />
  ));

  return { submenu, fileInputs };
}
