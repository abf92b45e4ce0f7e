import { ArrowUp } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/shell/translations/translator.ts";

export function SendButton(props: { disabled: boolean; onClick: () => void }) {
  const { t } = useTranslator("chat");
  return (
    <IconButton variant="ink" label={t("sendMessage")} tooltipSide="top" {...props}>
      <ArrowUp />
    </IconButton>
  );
}
