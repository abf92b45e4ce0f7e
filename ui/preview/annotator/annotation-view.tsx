/*
 * Lets the user mark up a screenshot and hands the result over as an image file. The toolbar holds
 * the tool, the color and the selection, the drawing surface reports finished marks, and a history
 * of whole mark lists provides undo and redo. On submit the image and the current marks are
 * rendered to a file, and the view closes only if the caller accepts it. As long as there are
 * marks, sending a prompt brings up a warning that the drawing isn't part of it.
 */
import { useMutation } from "@tanstack/react-query";
import { MousePointer2, Pencil, Redo2, Trash2, Type, Undo2, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { ColorField } from "#ui/kit/color-field.tsx";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import type { PageScreenshot } from "#ui/shared/preview/state.ts";
import { typeOn } from "#ui/base/main-content.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { DrawingSurface, type Tool } from "./drawing-surface.tsx";
import { type Mark, renderAnnotatedFile } from "./marks.ts";

/**
 * `as const` keeps the names as literals, which lets them serve as `Tool` values and as parts of
 * the translation keys.
 */
const tools = [
  { name: "select", Icon: MousePointer2 },
  { name: "draw", Icon: Pencil },
  { name: "text", Icon: Type },
] as const;

/**
 * Also the fallback while the color field holds something that is no CSS color, such as "#e1"
 * halfway through typing.
 */
const firstColor = "#e11d48";

interface PreviewAnnotationViewProps {
  screenshot: PageScreenshot;
  /** Returns false when the files were refused; the drawing then stays. */
  onSubmit(files: File[]): boolean;
  onClose(): void;
}

/** The user draws and writes on a screenshot of the page, and attaches it to the next prompt. */
export function PreviewAnnotationView({
  screenshot,
  onSubmit,
  onClose,
}: PreviewAnnotationViewProps) {
  const { t } = useTranslator("home");
  // Set once the screenshot has loaded. Before that its natural size is unknown, so there is no
  // surface to draw on and the submit button does nothing.
  const [image, setImage] = useState<HTMLImageElement | null>(null);
  const scrollArea = useRef<HTMLDivElement>(null);
  const [tool, setTool] = useState<Tool>("draw");
  const [color, setColor] = useState(firstColor);
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const { marks, change, undo, redo } = useMarkHistory();
  const submit = useMutation({
    mutationFn: (picture: HTMLImageElement) => renderAnnotatedFile(picture, marks),
    onSuccess: (file) => {
      // Staying open keeps the marks, which live in this component and would be lost with it.
      if (!onSubmit([file])) return;
      onClose();
      typeOn();
    },
    meta: { showErrorToast: true },
  });
  // A boolean rather than the marks themselves, so the effect below subscribes again when the
  // first mark appears or the last one goes, not at each stroke.
  const hasMarks = marks.length > 0;
  const chatStreams = useChatStreamManager();
  // A prompt such as "make this bigger" would mean nothing to the model.
  useEffect(
    () =>
      hasMarks
        ? chatStreams.subscribeSubmit(() =>
            showWarning(phrase("home:preview.annotator.drawingNotSent")),
          )
        : undefined,
    [hasMarks, chatStreams],
  );
  // Used for deleting and for committing. A commit appends the mark after removing its old
  // version, so a moved mark comes to lie on top of the others.
  const without = (id: string | null) => marks.filter((mark) => mark.id !== id);

  return (
    <div className="absolute inset-0 flex flex-col bg-sunken">
      <div className="flex min-h-bar shrink-0 flex-wrap items-center gap-1 border-b bg-paper px-2 py-0.5">
        {tools.map(({ name, Icon }) => (
          <IconButton
            key={name}
            variant="tool"
            label={t(`preview.annotator.${name}`)}
            pressed={tool === name}
            // The button that opened the annotator is covered by it.
            autoFocus={tool === name}
            onClick={() => setTool(name)}
          >
            <Icon />
          </IconButton>
        ))}
        <ColorField
          aria-label={t("preview.annotator.color")}
          value={color}
          onChange={setColor}
          className="w-0 max-w-xs min-w-form flex-1 overflow-hidden"
        />
        <IconButton
          label={t("preview.annotator.deleteSelected")}
          disabled={!marks.some(({ id }) => id === selectedId)}
          onClick={() => change(without(selectedId))}
        >
          <Trash2 />
        </IconButton>
        <IconButton label={t("preview.annotator.undo")} disabled={!undo} onClick={undo}>
          <Undo2 />
        </IconButton>
        <IconButton label={t("preview.annotator.redo")} disabled={!redo} onClick={redo}>
          <Redo2 />
        </IconButton>
        <Button
          variant="ink"
          size="sm"
          className="ml-auto"
          busy={submit.isPending}
          onClick={onFirstClick(() => image && submit.mutate(image))}
        >
          {t("preview.annotator.addToChat")}
        </Button>
        <IconButton label={t("preview.annotator.closeAnnotator")} onClick={onClose}>
          <X />
        </IconButton>
      </div>
      <div
        ref={scrollArea}
        role="group"
        aria-label={t("preview.annotator.screenshot")}
        tabIndex={0}
        className="min-h-0 flex-1 overflow-y-auto -outline-offset-2"
      >
        <div className="relative mx-auto w-fit">
          <img
            src={screenshot.url}
            alt={t("preview.annotator.screenshotApp")}
            className="bg-on-picture"
            onLoad={({ currentTarget }) => {
              setImage(currentTarget);
              // `viewTop` counts in pixels of the screenshot, which may be shown smaller. At a
              // natural height of 2000 and a shown height of 1000 the scale is 0.5, and a
              // `viewTop` of 600 scrolls to 300.
              const scale = currentTarget.clientHeight / currentTarget.naturalHeight;
              scrollArea.current?.scrollTo({ top: screenshot.viewTop * scale });
            }}
          />
          {image && (
            <DrawingSurface
              size={{ width: image.naturalWidth, height: image.naturalHeight }}
              marks={marks}
              tool={tool}
              color={CSS.supports("color", color) ? color : firstColor}
              selectedId={selectedId}
              onSelect={setSelectedId}
              onCommit={(mark) => change([...without(mark.id), mark])}
            />
          )}
        </div>
      </div>
    </div>
  );
}

/** `undo` and `redo` are missing at the two ends of the history. */
function useMarkHistory() {
  // Each step is a complete list of marks, and the first is the empty drawing, so undo can go back
  // to nothing. `position` must stay an index into `steps`.
  const [steps, setSteps] = useState<readonly (readonly Mark[])[]>([[]]);
  const [position, setPosition] = useState(0);
  return {
    marks: steps[position] ?? [],
    change(marks: readonly Mark[]) {
      // Cuts off the undone steps before adding the new one. With three steps and `position` 1,
      // the third is dropped, the new list takes its place, and redo is unavailable again.
      setSteps([...steps.slice(0, position + 1), marks]);
      setPosition(position + 1);
    },
    undo: position > 0 ? () => setPosition(position - 1) : undefined,
    redo: position < steps.length - 1 ? () => setPosition(position + 1) : undefined,
  };
}
