/*
 * Turns the events about image jobs into a single toast, which shows either the progress or the
 * latest result. Each event first updates the pending count, and closing a result or letting it
 * run out leads back to the progress, which reads that count again. The toast on screen is
 * remembered by kind and id, and this decides whether the next one updates it or replaces it.
 * Errors are separate toasts.
 */
import type { ReactElement } from "react";
import { toast } from "sonner";
import type { ImageGenerationPresentation } from "#bridge/contracts/image-generation.ts";
import type { ImageGenerationResult } from "#bridge/shared/machines/image-generation.ts";
import { Button } from "#ui/kit/button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

const resultDurationMs = 10_000;

/** The one toast about a window's image jobs: their progress, or for a while the latest image. */
export class ImageGenerationToasts {
  readonly #onOpenImage: (result: ImageGenerationResult) => void;
  #pendingCount = 0;
  #shown: { kind: "progress" | "result"; id: string | number } | undefined;

  constructor(onOpenImage: (result: ImageGenerationResult) => void) {
    this.#onOpenImage = onOpenImage;
  }

  present(event: ImageGenerationPresentation): void {
    // Must come first, since showProgress reads it, now or when a result closes later.
    this.#pendingCount = event.pendingCount;
    if (event.type === "succeeded") this.#showResult(event.result);
    else this.showProgress();
    if (event.type === "failed") showError(event.message);
  }

  /** Takes the place of a result. Without pending jobs it leaves no toast. */
  showProgress(): void {
    const count = this.#pendingCount;
    // A progress toast is not dismissed while jobs remain: going from 2 to 1, its text changes in
    // place under the same id.
    if (count === 0 || this.#shown?.kind === "result") this.dismiss();
    if (count === 0) return;
    this.#show(
      "progress",
      <Toast variant="busy" onClose={() => this.dismiss()}>
        {String(phrase("home:shared.imageGeneration.generatingImages", { count }))}
      </Toast>,
      { duration: Infinity },
    );
  }

  dismiss(): void {
    if (this.#shown) toast.dismiss(this.#shown.id);
    this.#shown = undefined;
  }

  #showResult(result: ImageGenerationResult): void {
    // Also removes an earlier result, so that a second one appears anew and gets its full ten
    // seconds.
    this.dismiss();
    this.#show(
      "result",
      <Toast
        variant="ok"
        title={String(phrase("home:shared.imageGeneration.imageReady"))}
        onClose={() => this.showProgress()}
      >
        <p className="text-2">
          {String(phrase("home:shared.imageGeneration.savedTo", { appName: result.appName }))}
        </p>
        <Button size="sm" className="mt-2" onClick={() => this.#onOpenImage(result)}>
          {String(phrase("home:shared.imageGeneration.openImage"))}
        </Button>
      </Toast>,
      { duration: resultDurationMs, onAutoClose: () => this.showProgress() },
    );
  }

  /** Each appearance gets a new id: a toast under that of one that is fading out goes with it. */
  #show(
    kind: "progress" | "result",
    view: ReactElement,
    options: { duration: number; onAutoClose?: () => void },
  ): void {
    // An id is reused only from progress to progress, because the other changes dismiss the old
    // toast first and so clear #shown.
    const id = toast.custom(() => view, {
      ...options,
      ...(this.#shown && { id: this.#shown.id }),
      // The callback of a replaced toast may come after its successor is shown. Comparing ids
      // keeps it from clearing the newer entry.
      onDismiss: () => {
        if (this.#shown?.id === id) this.#shown = undefined;
      },
    });
    this.#shown = { kind, id };
  }
}
