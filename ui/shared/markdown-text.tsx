import { type ComponentProps, memo } from "react";
import { Markdown } from "#ui/kit/markdown.tsx";
import { openExternalUrl } from "./open-external-url.ts";

type MarkdownProps = ComponentProps<typeof Markdown>;

/** Markdown whose links open in the system's browser, unless its owner knows better. */
export const MarkdownText = memo(function MarkdownText({
  onOpenLink = openExternalUrl,
  ...props
}: Omit<MarkdownProps, "onOpenLink"> & Partial<Pick<MarkdownProps, "onOpenLink">>) {
  return <Markdown onOpenLink={onOpenLink} {...props} />;
});
