/*
 * Draws the bar above the preview: a row of mode buttons, the name and exit of a viewed version,
 * and a toggle for the chat panel. The mode, the open state and the hidden chat live in shared
 * atoms, so a change made elsewhere shows here too. A diff target in the version preview state
 * narrows the row to two buttons, and an effect then steers the mode to one of those two.
 */
import { useAtom, useAtomValue } from "jotai";
import {
  CodeXml,
  Eye,
  FileDiff,
  FlaskConical,
  PanelLeftClose,
  PanelLeftOpen,
  Rocket,
  Shield,
  SlidersHorizontal,
  TriangleAlert,
} from "lucide-react";
import { useEffect } from "react";
import { besideEditor } from "#ui/files/beside-editor.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useCheckProblems } from "../problems/use-check-problems.ts";
import { selectDiffTargetVersionId } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useViewedVersion } from "#ui/shared/versions/use-viewed-version.ts";
import {
  isChatPanelHiddenAtom,
  isPreviewOpenAtom,
  previewModeAtom,
} from "#ui/base/state/panels.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { PreviewMode, PreviewModeBodies } from "../extensions.ts";
import { ModeButtons } from "./mode-buttons.tsx";
import { VersionViewContext } from "./version-view.tsx";

/** "plan" has no button: the transcript opens it. */
const previewHeaderModes = [
  { mode: "preview", text: "preview.title", Icon: Eye },
  { mode: "code", text: "preview.code", Icon: CodeXml },
  { mode: "publish", text: "preview.publish", Icon: Rocket },
  { mode: "configure", text: "preview.configure", Icon: SlidersHorizontal },
  { mode: "problems", text: "preview.problems", Icon: TriangleAlert },
  { mode: "security", text: "preview.security", Icon: Shield },
  { mode: "tests", text: "preview.tests", Icon: FlaskConical },
] as const;

/**
 * While a version is viewed, "code" gets the label and icon of a diff; the mode behind the button
 * stays the same.
 */
const versionViewHeaderModes = [
  previewHeaderModes[0],
  { mode: "code", text: "preview.diff", Icon: FileDiff },
] as const;

export function PreviewPanelHeader({ modes }: { modes: PreviewModeBodies }) {
  const { t } = useTranslator("home");
  const appId = useAtomValue(previewedAppIdAtom);
  const [mode, setMode] = useAtom(previewModeAtom);
  const [isOpen, setOpen] = useAtom(isPreviewOpenAtom);
  const [isChatHidden, setChatHidden] = useAtom(isChatPanelHiddenAtom);
  // Without a report the count is 0.
  const problemCount = useCheckProblems(appId).problemReport?.problems.length ?? 0;
  const { state, isPaneVisible, send } = useVersionPreview(appId);
  // Null means that no version is the target of a diff. Both the effect and the choice of buttons
  // below depend on it.
  const versionId = selectDiffTargetVersionId(state);
  /** Nothing is checked out, nor will be. */
  const isOnlyCompared = state.type === "viewing-diff" && !isPaneVisible;
  const viewed = useViewedVersion(appId);

  // May take two runs. With a diff target and the mode "problems", the first run sets "preview";
  // the changed mode runs the effect again, and if the version is only compared, that run closes
  // the diff. In "code" the diff has its place, so nothing is done.
  useEffect(() => {
    if (versionId === null || mode === "code") return;
    if (mode !== "preview") setMode("preview");
    // The page shows the app as it is now, and not that version.
    else if (isOnlyCompared) send({ type: "CLOSE_VERSION_DIFF" });
  }, [versionId, isOnlyCompared, mode, setMode, send]);

  // Preview and problems stay in the row without an entry in `modes`; another mode needs one, so
  // "tests" without a body gets no button.
  const buttons = [...(versionId === null ? previewHeaderModes : versionViewHeaderModes)]
    .filter(
      (button) => button.mode === "preview" || button.mode === "problems" || modes[button.mode],
    )
    .map(({ text, ...button }) => ({
      ...button,
      label: t(text),
      count: button.mode === "problems" ? problemCount : 0,
    }));
  // Choosing the mode that is already open closes the panel; otherwise the panel opens. With
  // "code" open, choosing "code" gives !(true && true) = false, and choosing "preview" gives true.
  const choose = (chosen: PreviewMode) => {
    setOpen(!(isOpen && chosen === mode));
    setMode(chosen);
  };

  return (
    <div className="@container flex h-bar shrink-0 items-center gap-1 border-b px-2">
      <ModeButtons buttons={buttons} mode={mode} isOpen={isOpen} onChoose={choose} />
      {viewed && <VersionViewContext label={viewed.label} onExit={viewed.exit} />}
      <span className="mx-1 h-box border-l border-line-2" />
      <IconButton
        {...besideEditor}
        label={isChatHidden ? t("preview.header.showChat") : t("preview.header.hideChat")}
        pressed={isChatHidden}
        data-testid="preview-toggle-chat-panel-button"
        onClick={() => setChatHidden(!isChatHidden)}
      >
        {isChatHidden ? <PanelLeftOpen /> : <PanelLeftClose />}
      </IconButton>
    </div>
  );
}
