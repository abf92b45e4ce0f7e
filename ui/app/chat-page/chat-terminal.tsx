import { useAtomValue } from "jotai";
import { lazy } from "react";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import type { RenderTerminal } from "#ui/transcript/terminal-drawer.tsx";

const TerminalPanel = lazy(async () => ({
  default: (await import("#ui/terminal/terminal-panel.tsx")).TerminalPanel,
}));

/** The terminal of the selected app; its code is loaded when one is first opened. */
function ChatTerminal(props: Parameters<RenderTerminal>[0]) {
  return <TerminalPanel appId={useAtomValue(selectedAppIdAtom)} {...props} />;
}

export const renderTerminal: RenderTerminal = (props) => <ChatTerminal {...props} />;
