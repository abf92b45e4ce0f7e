import { Folder, Image } from "lucide-react";
import { startTransition, useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { type MediaFolderProps, OpenMediaFolder } from "./open-media-folder.tsx";

const takeFocus = (card: HTMLElement | null) => card?.focus();

/** The images of one app: a card that opens into a panel over the whole width of the grid. */
export function MediaFolderCard(props: MediaFolderProps) {
  const { t } = useTranslator("home");
  const [state, setState] = useState<"untouched" | "open" | "closed">("untouched");
  if (state === "open") return <OpenMediaFolder {...props} onClose={() => setState("closed")} />;

  const { appName, files } = props.folder;
  return (
    <button
      ref={state === "closed" ? takeFocus : undefined}
      type="button"
      className="flex min-w-0 flex-col gap-2 self-start rounded-2 border p-3 text-left transition-colors hover:bg-hover"
      // A page of tiles takes longer to render than one frame.
      onClick={() => startTransition(() => setState("open"))}
    >
      <span className="flex w-full items-center gap-2">
        <Folder className="shrink-0 text-2" />
        <span className="own-direction min-w-0 flex-1 truncate font-semibold">{appName}</span>
        <Badge hue="amber">
          <Image />
          {t("library.media.media")}
        </Badge>
      </span>
      <span className="text-small text-2">
        {t("library.media.mediaFileCount", { count: files.length })}
      </span>
    </button>
  );
}
