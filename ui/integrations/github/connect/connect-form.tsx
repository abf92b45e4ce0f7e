/*
 * Wraps a caller's fields in a form that requests one operation. The caller builds the operation
 * from its fields, and a submit sends it if the current state also allows connecting. While a
 * connect operation runs, the button is busy and shows the other text.
 */
import type { ReactNode } from "react";
import type { GitHubOp } from "#bridge/shared/machines/github-ops.ts";
import { Button } from "#ui/kit/button.tsx";
import type { GitHubOps } from "../ops/use-github-ops.ts";

interface ConnectFormProps {
  ops: GitHubOps;
  /** Null while the form is not complete. */
  op: GitHubOp | null;
  submitText: string;
  busyText: string;
  children: ReactNode;
}

export const isConnecting = (ops: GitHubOps) => ops.runningOperation?.type === "connect-repo";

export function ConnectForm({ ops, op, submitText, busyText, children }: ConnectFormProps) {
  const canSubmit = op !== null && ops.capabilities.canConnectRepository;
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        if (canSubmit) ops.request(op);
      }}
    >
      {children}
      <Button
        type="submit"
        variant="ink"
        className="self-start"
        busy={isConnecting(ops)}
        disabled={!canSubmit}
      >
        {isConnecting(ops) ? busyText : submitText}
      </Button>
    </form>
  );
}
