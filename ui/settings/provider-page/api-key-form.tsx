import { ClipboardPaste } from "lucide-react";
import { useRef } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { Hint } from "./hint.tsx";
import type { ApiKeyFlows } from "./use-api-key-flows.ts";

/** The user is back from the provider's website, probably with a key on the clipboard. */
export interface PasteHighlight {
  isShown: boolean;
  dismiss: () => void;
}

interface ApiKeyFormProps {
  providerName: string;
  hasSavedKey: boolean;
  flows: ApiKeyFlows;
  pasteHighlight: PasteHighlight;
}

export function ApiKeyForm({ providerName, hasSavedKey, flows, pasteHighlight }: ApiKeyFormProps) {
  const pasteButton = useRef<HTMLButtonElement>(null);
  const { input, running } = flows;
  const isBusy = running !== null;

  const save = (key: string) => {
    pasteHighlight.dismiss();
    if (key && !isBusy) flows.run({ type: "save", key });
  };
  const pasteAndSave = () =>
    navigator.clipboard.readText().then(save, (error: unknown) => {
      console.error("Failed to paste from clipboard", error);
      showError("Failed to paste from clipboard");
    });

  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        save(input);
      }}
    >
      <Field
        label={`${hasSavedKey ? "Update" : "Set"} ${providerName} API Key`}
        error={flows.saveError}
      >
        <div className="flex flex-wrap gap-2">
          <TextField
            id="apiKeyInput"
            size="lg"
            autoComplete="off"
            spellCheck={false}
            className="w-auto min-w-sm flex-1"
            placeholder={`Enter new ${providerName} API Key here`}
            value={input}
            onValueChange={(text) => {
              pasteHighlight.dismiss();
              flows.changeInput(text);
            }}
          />
          <Tooltip text="Paste from clipboard and save" side="top">
            <Button
              ref={pasteButton}
              size="lg"
              variant={input ? "line" : "ink"}
              disabled={isBusy}
              className={
                pasteHighlight.isShown ? "outline-2 outline-offset-1 outline-accent" : undefined
              }
              onClick={() => void pasteAndSave()}
            >
              <ClipboardPaste />
              Paste & Save
            </Button>
          </Tooltip>
          <Button
            type="submit"
            size="lg"
            variant={input ? "ink" : "line"}
            disabled={isBusy || !input}
            busy={running === "save"}
          >
            {running === "save" ? "Saving..." : "Save Key"}
          </Button>
          {flows.canTest && (
            <Button
              size="lg"
              disabled={isBusy || !(input || hasSavedKey)}
              busy={running === "test"}
              onClick={() => flows.run({ type: "test" })}
            >
              {running === "test" ? "Testing..." : "Test Key"}
            </Button>
          )}
        </div>
      </Field>
      {flows.testSuccessMessage && (
        <Status variant="ok" className="mt-2">
          {flows.testSuccessMessage}
        </Status>
      )}
      <Hint anchor={pasteButton} open={pasteHighlight.isShown} onDismiss={pasteHighlight.dismiss}>
        Copied your API key? Click to paste & save it
      </Hint>
    </form>
  );
}
