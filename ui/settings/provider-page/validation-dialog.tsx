import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import type { ApiKeyFlows } from "./use-api-key-flows.ts";

/** Reports a key that did not pass its check. */
export function ValidationDialog({ flows }: { flows: ApiKeyFlows }) {
  const { failure, dismissFailure } = flows;
  if (!failure) return null;
  const { message, isRejected, keyToKeep } = failure;
  return (
    <Dialog
      alert
      open
      onOpenChange={dismissFailure}
      title={isRejected ? "API key rejected" : "Could not verify API key"}
      description={message}
      footer={
        <>
          {keyToKeep && (
            <Button
              onClick={() => {
                dismissFailure();
                flows.run({ type: "save", key: keyToKeep, skipValidation: true });
              }}
            >
              Keep invalid API key
            </Button>
          )}
          <Button variant="ink" autoFocus onClick={dismissFailure}>
            Try another API key
          </Button>
        </>
      }
    />
  );
}
