import { type ComponentProps, memo } from "react";
import { Markdown } from "#ui/kit/markdown.tsx";
import { openExternalUrl } from "./open-external-url.ts";

/** Markdown whose links open in the system's browser. */
export const MarkdownText = memo(function MarkdownText(
  props: Omit<ComponentProps<typeof Markdown>, "onOpenLink">,
) {
  return <Markdown onOpenLink={openExternalUrl} {...props} />;
});
