import { MessageSquare, Upload } from "lucide-react";

/** The two ways of attaching a file, with the keys of their texts. */
export const attachmentTypes = {
  "chat-context": {
    icon: <MessageSquare className="text-hue-emerald" />,
    title: "attachFileContext",
    example: "attachFileContextExample",
  },
  "upload-to-codebase": {
    icon: <Upload className="text-hue-sky" />,
    title: "uploadFileCodebase",
    example: "uploadFileCodebaseExample",
  },
} as const;

export const attachmentTypeOrder = ["chat-context", "upload-to-codebase"] as const;
