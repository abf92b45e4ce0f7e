import type { PreviewModeBodies } from "#ui/preview/extensions.ts";
import { PreviewPanel } from "#ui/preview/preview-panel.tsx";

const modes: PreviewModeBodies = {};

/** The preview panel with all that other features add to it. */
export function AppPreview() {
  return <PreviewPanel modes={modes} />;
}
