import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";

const consequence =
  "This will delete all your apps, chats, and settings. This action cannot be undone.";

export function ResetEverything() {
  const [isAsking, setAsking] = useState(false);
  const {
    mutate: reset,
    isPending,
    isSuccess,
  } = useMutation({
    mutationFn: () => ipcClient.system.resetAll(),
    onError(error) {
      console.error("Error resetting:", error);
      showError(error.message || "An unknown error occurred");
    },
    onSettled: () => setAsking(false),
  });
  const label = isPending ? "Resetting..." : "Reset Everything";
  return (
    <div className="mt-4 flex flex-wrap items-center gap-x-6 gap-y-2 rounded-2 border border-danger-line bg-danger-wash p-3">
      <div className="min-w-xs flex-1">
        <h3 className="font-medium">Reset Everything</h3>
        <p className="text-small text-2">{consequence}</p>
      </div>
      <Button variant="danger-line" busy={isPending} onClick={() => setAsking(true)}>
        {label}
      </Button>
      <ConfirmDialog
        isOpen={isAsking}
        title="Reset Everything"
        message={`Are you sure you want to reset everything? ${consequence}`}
        confirmText={label}
        confirmDisabled={isPending}
        onConfirm={() => reset()}
        onCancel={() => setAsking(false)}
      >
        <p className="text-2">Projects in folders of your own stay there.</p>
      </ConfirmDialog>
      <RestartDialog open={isSuccess} />
    </div>
  );
}

/** Cannot be left: without its data, the application can do nothing else. */
function RestartDialog({ open }: { open: boolean }) {
  return (
    <Dialog
      alert
      open={open}
      title="Successfully reset everything"
      description="Restart the application."
      footer={
        <Button
          variant="ink"
          onClick={() => void ipcClient.system.restartVelkrinStudio().catch(showError)}
        >
          Restart
        </Button>
      }
    />
  );
}
