/*
 * Lays out the preview side: a header, the content of the current mode, and a console that opens
 * below it. The app id and the mode come from shared atoms. The id switches on the Node.js check,
 * the version it finds goes to `useRunningApp`, and the `loading` flag from there goes to the
 * app's page. That page is hidden rather than removed when another mode is drawn over it. Whether
 * the console is open is local state, so it is lost when the panel unmounts.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { ResizableDivider, ResizableGroup, ResizablePanel } from "#ui/kit/resizable.tsx";
import { nodejsStatusQuery } from "#ui/base/data/nodejs-status.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { ConsolePanel } from "./console/console-panel.tsx";
import { SystemMessagesBar } from "./console/system-messages-bar.tsx";
import type { PreviewExtensions } from "./extensions.ts";
import { PreviewPanelHeader } from "./header/panel-header.tsx";
import { PreviewIframe } from "./pane/preview-iframe.tsx";
import { ProblemsPane } from "./problems/problems-pane.tsx";
import { NodeInstallPrompt } from "./toolchain/node-install-prompt.tsx";
import { PackageManagerWarningSlot } from "./toolchain/pnpm-migration-banner.tsx";
import { useRunningApp } from "./use-running-app.ts";

interface PreviewPanelProps extends PreviewExtensions {
  /** Without that, the panel keeps the app's page and nothing else. */
  isShown?: boolean;
}

/** The right-hand side of the chat page. It keeps the selected app running in every mode. */
export function PreviewPanel({
  isShown = true,
  modes = {},
  recorder,
  onAttachFiles,
}: PreviewPanelProps) {
  const appId = useAtomValue(previewedAppIdAtom);
  const mode = useAtomValue(previewModeAtom);
  const node = useQuery({ ...nodejsStatusQuery, enabled: appId !== null });
  const { loading } = useRunningApp(appId, node.data?.nodeVersion, isShown);
  const [isConsoleOpen, setConsoleOpen] = useState(false);
  const [wasToggled, setToggled] = useState(false);
  // Not `isLoading`: that comes back with every new attempt after a failed check.
  const lacksNode = appId !== null && node.isFetched && !node.data?.nodeVersion;

  // `modes` cannot replace the preview or the problems pane: an entry under either name is ignored
  // here. A mode without an entry falls back to the problems pane, so there is always something to
  // draw.
  const Body = (mode !== "preview" && mode !== "problems" && modes[mode]) || ProblemsPane;
  // Until the first Node.js check has ended `lacksNode` is false, so the page shows at once and
  // the install prompt does not flash up. A failed check leaves no version and counts as lacking
  // Node.js.
  const isPreview = mode === "preview" && !lacksNode;
  // From then on the app's page stays under the other modes, with what the user has typed in it.
  const [previewedAppId, setPreviewedAppId] = useState<number | null>();
  // Setting state while rendering makes React render again at once, and the comparison stops that
  // after one round. Example: app 3 was previewed and app 5 is selected in problems mode. 3 is not
  // 5, so no page is mounted until preview mode opens for app 5.
  if (isPreview && previewedAppId !== appId) setPreviewedAppId(appId);
  const toggleConsole = () => {
    setConsoleOpen(!isConsoleOpen);
    // This never goes back to false, so the bar leaves the focus alone when the panel first
    // appears and takes it on mounts after a toggle.
    setToggled(true);
  };
  // The bar is mounted anew in its other place, and takes the focus along.
  const messagesBar = (
    <SystemMessagesBar isOpen={isConsoleOpen} autoFocus={wasToggled} onToggle={toggleConsole} />
  );

  return (
    <div className="flex h-full min-w-0 flex-col">
      <ResizableGroup id="preview-panel" orientation="vertical" className="min-h-0 flex-1">
        <ResizablePanel id="content" minSize="30%" className="flex flex-col">
          <PreviewPanelHeader modes={modes} />
          <PackageManagerWarningSlot />
          {!isPreview && recorder?.statusStrip}
          <div className="relative min-h-0 flex-1">
            {(isPreview || previewedAppId === appId) && (
              <div inert={!isPreview} className={cn("h-full", !isPreview && "invisible")}>
                <PreviewIframe
                  loading={loading}
                  recorder={recorder && { ...recorder, ...(!isPreview && { statusStrip: null }) }}
                  onAttachFiles={onAttachFiles}
                />
              </div>
            )}
            {!isPreview && isShown && (
              <div className="absolute inset-0 overflow-y-auto">
                {mode === "preview" && lacksNode ? (
                  <NodeInstallPrompt
                    appId={appId}
                    status={node.data}
                    isCheckFailed={node.isError}
                  />
                ) : (
                  <Body />
                )}
              </div>
            )}
          </div>
        </ResizablePanel>
        {isConsoleOpen && (
          <>
            <ResizableDivider />
            <ResizablePanel id="console" minSize="10%" defaultSize="30%" className="flex flex-col">
              {messagesBar}
              <ConsolePanel />
            </ResizablePanel>
          </>
        )}
      </ResizableGroup>
      {!isConsoleOpen && messagesBar}
    </div>
  );
}
