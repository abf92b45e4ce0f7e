import { useMutation } from "@tanstack/react-query";
import { errorMessage } from "#bridge/shared/errors.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

interface ActionToasts<Input> {
  success?: string | ((input: Input) => string);
  /** A text is shown when the failure has no message of its own. */
  failure: string | ((message: string) => string);
}

/** A request that reports its end in a toast. The host's invalidations refresh what it changed. */
export function useAction<Input, Output>(
  request: (input: Input) => Promise<Output>,
  { success, failure }: ActionToasts<Input>,
) {
  return useMutation({
    mutationFn: (input: Input) => request(input),
    onSuccess: (_output, input) => {
      if (success) showSuccess(typeof success === "string" ? success : success(input));
    },
    onError: (error) => {
      const message = errorMessage(error);
      showError(typeof failure === "string" ? message || failure : failure(message));
    },
  });
}
