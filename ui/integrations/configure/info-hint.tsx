import { Info } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";

/** An icon whose tooltip explains a card. */
export function InfoHint({ text }: { text: string }) {
  return (
    <IconButton size="sm" label={text}>
      <Info />
    </IconButton>
  );
}
