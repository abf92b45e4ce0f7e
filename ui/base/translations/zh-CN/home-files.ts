/*
 * Gives the Simplified Chinese notices for files that cannot be displayed in place; `{{label}}`
 * stands before the word for format, so a bare format name fits.
 */
import type { files as english } from "../en/home-files.ts";
import type { Translation } from "../text-keys.ts";

export const files: Translation<typeof english> = {
  viewers: {
    velkrinCantRenderThisFile: "Velkrin 无法在此处显示这种文件类型。请用默认应用打开查看。",
    velkrinCantRenderThisFormat:
      "Velkrin 暂时无法在此处显示这种 {{label}} 格式。请用默认应用打开（或转换为 .docx、.xlsx、.pptx 等新格式）后在此预览。",
  },
};
