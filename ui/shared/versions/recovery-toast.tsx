import { toast } from "sonner";
import { Button } from "#ui/kit/button.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import { showError } from "#ui/shell/toasts/toasts.tsx";
import { attempt } from "./client.ts";
import { newVersionPreviewOperationId } from "./events.ts";
import type { VersionPreviewActor } from "./settlement.ts";

const titles = {
  "recovery-required":
    "Unable to return to the branch that was active before previewing this version.",
  "restore-recovery-required": "Version restore needs attention.",
};

/** The toasts on the screen, by app. */
const shown = new Map<number, { id: string | number; message: string }>();

/** Keeps one toast for as long as the app's repository needs the user's help. */
export function showRecoveryToast(appId: number, actor: VersionPreviewActor): void {
  const { state } = actor.getSnapshot();
  const message = "error" in state ? state.error.message : undefined;
  const before = shown.get(appId);
  if (before?.message === message) return;
  if (before) toast.dismiss(before.id);
  shown.delete(appId);
  if (!("error" in state)) return;

  const retry = () =>
    void retryReturn(actor).catch(() =>
      showError("Version recovery could not be started. Please try again."),
    );
  // With a new id each time: a toast that is still fading out would take its successor along.
  const id = toast.custom(
    () => (
      <Toast variant="danger" title={titles[state.type]}>
        <p className="line-clamp-6 whitespace-pre-line text-2">{message}</p>
        {state.type === "recovery-required" && (
          <Button size="sm" className="mt-2" onClick={retry}>
            Retry
          </Button>
        )}
      </Toast>
    ),
    { duration: Infinity, dismissible: false },
  );
  shown.set(appId, { id, message: state.error.message });
}

async function retryReturn(actor: VersionPreviewActor): Promise<void> {
  const intent = { type: "RETRY_RETURN", operationId: newVersionPreviewOperationId() } as const;
  // The toast outlives the selection of its app, and with it the subscription.
  const { release } = actor.retain();
  await attempt(async () => {
    await actor.resync();
    const receipt = await actor.dispatch(intent);
    if (receipt.kind !== "applied") throw new Error("The version recovery retry was not accepted");
  }).finally(release);
}
