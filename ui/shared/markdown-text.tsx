import { type ComponentProps, memo } from "react";
import { Markdown } from "#ui/kit/markdown.tsx";
import { useOpenModelLink } from "./composed-link.tsx";

type MarkdownProps = ComponentProps<typeof Markdown>;

/** Markdown whose links open in the system's browser, unless its owner knows better. */
export const MarkdownText = memo(function MarkdownText({
  onOpenLink,
  ...props
}: Omit<MarkdownProps, "onOpenLink"> & Partial<Pick<MarkdownProps, "onOpenLink">>) {
  const openLink = useOpenModelLink();
  return <Markdown onOpenLink={onOpenLink ?? openLink} {...props} />;
});
