import { X } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { useVersions } from "#ui/base/data/use-versions.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The version's number, counted from the oldest; the start of its id if the list lacks it. */
function versionViewLabel(id: string, newestFirst: readonly { oid: string }[]): string {
  const position = newestFirst.findIndex(({ oid }) => oid.startsWith(id) || id.startsWith(oid));
  return position < 0 ? id.slice(0, 7) : String(newestFirst.length - position);
}

interface VersionViewContextProps {
  appId: number | null;
  versionId: string;
  onExit(): void;
}

/** Names the version whose diff is shown, and leads back out of it. */
export function VersionViewContext({ appId, versionId, onExit }: VersionViewContextProps) {
  const { t } = useTranslator("home");
  const { versions } = useVersions(appId);
  return (
    <div
      data-testid="version-diff-context"
      className="flex h-control shrink-0 items-center gap-1 rounded-2 border border-accent-line bg-accent-wash px-px"
    >
      <span
        data-testid="version-diff-label"
        className="hidden pl-2 text-small font-medium @lg:block"
      >
        {t("preview.viewingVersion", { version: versionViewLabel(versionId, versions) })}
      </span>
      <Button
        variant="ghost"
        size="sm"
        aria-label={t("preview.exitVersionView")}
        data-testid="exit-version-view-button"
        onClick={onExit}
      >
        <X />
        {t("preview.exit")}
      </Button>
    </div>
  );
}
