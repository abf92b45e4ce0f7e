import { useAttachments } from "#ui/composer/attachments/use-attachments.ts";
import { CodeView } from "#ui/files/code-view/code-view.tsx";
import type { PreviewModeBodies } from "#ui/preview/extensions.ts";
import { PlanPanel } from "#ui/preview/plan/plan-panel.tsx";
import { PreviewPanel } from "#ui/preview/preview-panel.tsx";
import { SecurityPanel } from "#ui/preview/security/security-panel.tsx";

const modes: PreviewModeBodies = { code: CodeView, security: SecurityPanel, plan: PlanPanel };

/** The preview panel with all that other features add to it. */
export function AppPreview() {
  const { addAttachments } = useAttachments();
  return <PreviewPanel modes={modes} onAttachFiles={addAttachments} />;
}
