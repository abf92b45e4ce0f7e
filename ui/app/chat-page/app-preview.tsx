import { useAtomValue, useStore } from "jotai";
import { memo } from "react";
import { attachFiles } from "#ui/composer/attachments/use-attachments.ts";
import { CodeView } from "#ui/files/code-view/code-view.tsx";
import { ConfigurePanel } from "#ui/integrations/configure/configure-panel.tsx";
import { PublishPanel } from "#ui/integrations/publish/publish-panel.tsx";
import { useSupabaseEdgeLogs } from "#ui/integrations/supabase/use-edge-logs.ts";
import type { PreviewModeBodies } from "#ui/preview/extensions.ts";
import { PlanPanel } from "#ui/preview/plan/plan-panel.tsx";
import { PreviewPanel } from "#ui/preview/preview-panel.tsx";
import { SecurityPanel } from "#ui/preview/security/security-panel.tsx";
import { TestsPanel } from "#ui/recorded-tests/panel/tests-panel.tsx";
import { usePreviewRecorder } from "#ui/recorded-tests/recording/use-preview-recorder.tsx";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { isPreviewInPlaceAtom, PreviewPlace } from "./kept-preview.tsx";

const modes: PreviewModeBodies = {
  code: CodeView,
  security: SecurityPanel,
  tests: TestsPanel,
  plan: PlanPanel,
  configure: ConfigurePanel,
  publish: PublishPanel,
};

/** The preview panel with all that other features add to it. */
const AppPreview = memo(function AppPreview() {
  const store = useStore();
  const isShown = useAtomValue(isPreviewInPlaceAtom);
  // Read only then: with it in a hook, each change of chats would render the panel anew.
  const attach = (files: File[]) => attachFiles(store, store.get(selectedChatIdAtom), files);
  const recorder = usePreviewRecorder();
  return (
    <PreviewPanel isShown={isShown} modes={modes} recorder={recorder} onAttachFiles={attach} />
  );
});

const preview = <AppPreview />;

/** The preview as the page of a chat shows it. */
export function ShownAppPreview({ appId }: { appId: number | null }) {
  useSupabaseEdgeLogs();
  return <PreviewPlace appId={appId}>{preview}</PreviewPlace>;
}
