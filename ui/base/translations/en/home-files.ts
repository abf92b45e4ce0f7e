/**
 * Holds the English texts for files that cannot be shown inline; `{{label}}` names the format in
 * the second one.
 */
export const files = {
  viewers: {
    velkrinCantRenderThisFile:
      "Velkrin can't render this file type inline. Open it with your default app to view it.",
    velkrinCantRenderThisFormat:
      "Velkrin can't render this {{label}} format inline yet. Open it with your default app (or convert it to a modern format like .docx, .xlsx, or .pptx) to preview it here.",
  },
} as const;
