import { type ComponentProps, memo } from "react";
import { Markdown } from "#ui/kit/markdown.tsx";
import { MediaGate } from "#ui/kit/markdown-media.tsx";
import { type TextFile, useAskAboutAddress, useOpenModelLink } from "./composed-link.tsx";

interface MarkdownTextProps extends Omit<ComponentProps<typeof Markdown>, "onOpenLink"> {
  onOpenLink?: (url: string) => void;
  /** In which the text stands. */
  file?: TextFile;
}

/** Markdown whose links open in the system's browser, unless its owner knows better. */
export const MarkdownText = memo(function MarkdownText({
  onOpenLink,
  file,
  ...props
}: MarkdownTextProps) {
  const openLink = useOpenModelLink(file);
  return (
    <MediaGate value={useAskAboutAddress(file)}>
      <Markdown onOpenLink={onOpenLink ?? openLink} {...props} />
    </MediaGate>
  );
});
