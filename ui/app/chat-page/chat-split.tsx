import { useAtom } from "jotai";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { type GroupProps, usePanelRef } from "react-resizable-panels";
import { cn } from "#ui/kit/cn.ts";
import { ResizableDivider, ResizableGroup, ResizablePanel } from "#ui/kit/resizable.tsx";
import { isChatPanelHiddenAtom, isPreviewOpenAtom } from "#ui/base/state/panels.ts";

// In percent of the page's width.
const hiddenBelow = 5;
const hiddenSize = 1;
const firstSize = innerWidth > 1200 ? 42 : 50;

/** The chat and the side area, either of which can give way to the other. */
export function ChatSplit({ chat, side }: { chat: ReactNode; side: ReactNode }) {
  const [isChatHidden, setChatHidden] = useAtom(isChatPanelHiddenAtom);
  const [isSideOpen, setSideOpen] = useAtom(isPreviewOpenAtom);
  const chatPanel = usePanelRef();
  const sidePanel = usePanelRef();
  const lastChatSize = useRef(firstSize);
  const [lastSideSize, setLastSideSize] = useState(100 - firstSize);

  // Before the first frame: a side area that is closed must not show and then slide away.
  useLayoutEffect(() => {
    const size = chatPanel.current?.getSize().asPercentage ?? 0;
    const isSplit = size >= hiddenBelow && !sidePanel.current?.isCollapsed();
    if (isSplit) lastChatSize.current = size;
    if (!isSideOpen) sidePanel.current?.collapse();
    else if (isChatHidden) chatPanel.current?.resize(`${hiddenSize}%`);
    else if (!isSplit) chatPanel.current?.resize(`${lastChatSize.current}%`);
  }, [isChatHidden, isSideOpen, chatPanel, sidePanel]);

  const followDrag: GroupProps["onLayoutChanged"] = (layout, { isUserInteraction }) => {
    if (!isUserInteraction) return;
    const { "chat-panel": chatSize = 0, "preview-panel": sideSize = 0 } = layout;
    if (chatSize >= hiddenBelow && sideSize > 0) lastChatSize.current = chatSize;
    setChatHidden(chatSize < hiddenBelow);
    setSideOpen(sideSize > 0);
  };

  // With the side area closed, a hidden chat would leave an empty page.
  const showsChat = !isChatHidden || !isSideOpen;
  return (
    <ResizableGroup
      id="persistence"
      className="@container"
      onLayoutChange={({ "preview-panel": size = 0 }) => {
        if (size > 0) setLastSideSize(size);
      }}
      onLayoutChanged={followDrag}
    >
      <ResizablePanel
        id="chat-panel"
        panelRef={chatPanel}
        collapsible
        minSize={`${hiddenSize}%`}
        defaultSize={`${firstSize}%`}
      >
        {showsChat && chat}
      </ResizablePanel>
      <ResizableDivider className={cn(!showsChat && "w-0.5")} />
      <ResizablePanel
        id="preview-panel"
        panelRef={sidePanel}
        collapsible
        minSize="20%"
        defaultSize={`${100 - firstSize}%`}
      >
        {/* The app in it keeps its width while it is closed, and while it slides: in a narrow page, what
            the user has scrolled to would be elsewhere. Its picture is taken there, too. */}
        <div inert={!isSideOpen} className="h-full overflow-hidden">
          <div
            className="h-full"
            style={{ width: `max(100%, (100cqw - 1px) * ${lastSideSize / 100})` }}
          >
            {side}
          </div>
        </div>
      </ResizablePanel>
    </ResizableGroup>
  );
}
