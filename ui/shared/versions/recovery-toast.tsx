import { toast } from "sonner";
import { Button } from "#ui/kit/button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { attempt } from "./client.ts";
import { newVersionPreviewOperationId } from "./events.ts";
import type { VersionPreviewActor } from "./settlement.ts";

/** One toast, for as long as an app's repository needs the user's help. */
export class RecoveryToast {
  readonly #actor: VersionPreviewActor;
  #shown: { id: string | number; message: string } | undefined;

  constructor(actor: VersionPreviewActor) {
    this.#actor = actor;
  }

  update(): void {
    const { state } = this.#actor.getSnapshot();
    if ("error" in state && state.error.message === this.#shown?.message) return;
    if (!("error" in state)) {
      this.dismiss();
      return;
    }

    const { message } = state.error;
    // A new message replaces the old one in its toast. After a dismissal the next toast has a new id:
    // one that is still fading out would take its successor along.
    const id = toast.custom(
      () => (
        <Toast
          variant="danger"
          title={String(phrase("home:shared.versions.stillAtEarlierVersion"))}
        >
          <p className="line-clamp-6 whitespace-pre-line text-2">{message}</p>
          <Button size="sm" className="mt-2" onClick={() => void this.#retryReturn()}>
            {String(phrase("common:retry"))}
          </Button>
        </Toast>
      ),
      { id: this.#shown?.id, duration: Infinity, dismissible: false },
    );
    this.#shown = { id, message };
  }

  dismiss(): void {
    if (this.#shown) toast.dismiss(this.#shown.id);
    this.#shown = undefined;
  }

  async #retryReturn(): Promise<void> {
    const intent = { type: "RETRY_RETURN", operationId: newVersionPreviewOperationId() } as const;
    try {
      await attempt(async () => {
        await this.#actor.resync();
        const { kind } = await this.#actor.dispatch(intent);
        if (kind !== "applied")
          // Not translated: a fault of the program.
          throw new Error("The version recovery retry was not accepted");
      });
    } catch {
      showError(phrase("home:shared.versions.versionRecoveryCouldNot"));
    }
  }
}
