/*
 * Shows how many visual edits are pending and offers to save or drop them. The exported component
 * reads the two atoms and mounts the inner bar only when there is something to save and an app is
 * selected, so useVisualEdits runs only while the bar is on screen. Both buttons follow the
 * isSaving flag of that hook, which keeps a discard from starting during a save.
 */
import { useAtomValue } from "jotai";
import { Paintbrush } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { pendingVisualEditsAtom } from "#ui/shared/preview/state.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useVisualEdits } from "../chat/use-visual-edits.ts";

/** Counts what the visual editor changed and nobody has saved yet. */
export function VisualEditingSaveBar() {
  const { size } = useAtomValue(pendingVisualEditsAtom);
  const appId = useAtomValue(selectedAppIdAtom);
  // The comparison gives false at zero, which React leaves out; the bare number 0 would be
  // printed.
  return size > 0 && appId !== null && <SaveBar count={size} />;
}

function SaveBar({ count }: { count: number }) {
  const { t } = useTranslator("chat");
  const { save, discard, isSaving } = useVisualEdits();
  return (
    <div className="flex flex-wrap items-center gap-2 py-1.5 pr-2 pl-3 text-small icon-14">
      <Paintbrush className="text-2" />
      <span className="grow">
        {richText(t("composer.strips.componentsModified", { count }), {
          b: <b className="font-semibold" />,
        })}
      </span>
      <span className="flex gap-2">
        <Button size="sm" variant="ink" busy={isSaving} onClick={() => void save()}>
          {isSaving ? t("common:saving") : t("composer.strips.saveChanges")}
        </Button>
        {/* This comes under the mouse when the strip below goes, as by a double click on its last component. */}
        <Button size="sm" disabled={isSaving} onClick={onFirstClick(discard)}>
          {t("composer.strips.discard")}
        </Button>
      </span>
    </div>
  );
}
