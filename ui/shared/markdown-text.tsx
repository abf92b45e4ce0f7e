import { type ComponentProps, memo } from "react";
import { Markdown } from "#ui/kit/markdown.tsx";
import { MediaGate } from "#ui/kit/markdown-media.tsx";
import { useAskAboutAddress, useOpenModelLink } from "./composed-link.tsx";

interface MarkdownTextProps extends Omit<ComponentProps<typeof Markdown>, "onOpenLink"> {
  onOpenLink?: (url: string) => void;
  /** For a text of one of its files. */
  appId?: number;
}

/** Markdown whose links open in the system's browser, unless its owner knows better. */
export const MarkdownText = memo(function MarkdownText({
  onOpenLink,
  appId,
  ...props
}: MarkdownTextProps) {
  const openLink = useOpenModelLink(appId);
  return (
    <MediaGate value={useAskAboutAddress(appId)}>
      <Markdown onOpenLink={onOpenLink ?? openLink} {...props} />
    </MediaGate>
  );
});
