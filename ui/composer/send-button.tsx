import { useLexicalComposerContext } from "@lexical/react/LexicalComposerContext";
import { ArrowUp, Square } from "lucide-react";
import { IconButton, type IconButtonProps } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface SendButtonProps {
  disabled: boolean;
  /** Why it is disabled. */
  tooltip?: string;
  onClick: () => void;
}

export function SendButton(props: SendButtonProps) {
  const { t } = useTranslator("chat");
  return (
    <TurnButton label={t("sendMessage")} {...props}>
      <ArrowUp />
    </TurnButton>
  );
}

export function StopButton(props: { onClick: () => void }) {
  const { t } = useTranslator("chat");
  return (
    <TurnButton label={t("cancelGeneration")} {...props}>
      <Square className="fill-current icon-12" />
    </TurnButton>
  );
}

/**
 * Stands inside the editor's row. Send and Stop take each other's place, so the focus goes back to
 * the text, and the second half of a double click does nothing.
 */
function TurnButton({ onClick, ...props }: IconButtonProps & { onClick: () => void }) {
  const [editor] = useLexicalComposerContext();
  return (
    <IconButton
      variant="ink"
      tooltipSide="top"
      onClick={({ detail: clicks }) => {
        editor.focus();
        if (clicks < 2) onClick();
      }}
      {...props}
    />
  );
}
