/*
 * Gives the Korean texts shown when a file cannot be displayed, for a file type in general or for
 * a named format.
 */
import type { files as english } from "../en/home-files.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The format's label stands in parentheses after its noun, so the particle "을" fits "형식" and not
 * the label.
 */
export const files: Translation<typeof english> = {
  viewers: {
    velkrinCantRenderThisFile:
      "Velkrin은 이 파일 형식을 여기에 표시할 수 없습니다. 기본 앱으로 열어 확인하세요.",
    velkrinCantRenderThisFormat:
      "Velkrin은 아직 이 형식({{label}})을 여기에 표시할 수 없습니다. 기본 앱으로 열거나 .docx, .xlsx, .pptx 같은 최신 형식으로 변환하면 여기에서 미리 볼 수 있습니다.",
  },
};
