import { useAtomValue } from "jotai";
import { previewModeAtom } from "#ui/shell/state/panels.ts";
import type { PreviewExtensions } from "./extensions.ts";

/** The right-hand side of the chat page. */
export function PreviewPanel({ modes = {} }: PreviewExtensions) {
  const mode = useAtomValue(previewModeAtom);
  const Body = mode === "preview" || mode === "problems" ? undefined : modes[mode];
  return <div className="flex h-full flex-col">{Body && <Body />}</div>;
}
