/*
 * Lets the user type or paste an API key and then save or test it. The text, the running operation
 * and the results live in the flows object, not here; saving by button, by Enter or by paste goes
 * through one function. The paste highlight is owned by the parent and is dismissed by typing,
 * saving or pasting.
 */
import { ClipboardPaste } from "lucide-react";
import { useRef } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Status } from "#ui/kit/status.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Hint } from "./hint.tsx";
import type { ApiKeyFlows } from "./use-api-key-flows.ts";

/** The user is back from the provider's website, probably with a key on the clipboard. */
export interface PasteHighlight {
  isShown: boolean;
  dismiss: () => void;
}

interface ApiKeyFormProps {
  providerName: string;
  /**
   * Changes the label from set to update, and allows a test while the field is empty.
   */
  hasSavedKey: boolean;
  flows: ApiKeyFlows;
  pasteHighlight: PasteHighlight;
}

export function ApiKeyForm({ providerName, hasSavedKey, flows, pasteHighlight }: ApiKeyFormProps) {
  const { t } = useTranslator("settings");
  // Anchors the hint to the paste button.
  const pasteButton = useRef<HTMLButtonElement>(null);
  const { input, running } = flows;
  const isBusy = running !== null;

  const save = (key: string) => {
    // Comes before the check, so the highlight goes away even when there is nothing to save.
    pasteHighlight.dismiss();
    // An empty field or a clipboard without text starts no flow.
    if (key && !isBusy) flows.run({ type: "save", key });
  };
  // The clipboard text goes straight to save without first filling the field. The error handler is
  // the second argument of then, so it covers a failed clipboard read, such as a denied
  // permission, and not an error thrown by save.
  const pasteAndSave = () =>
    navigator.clipboard.readText().then(save, (error: unknown) => {
      console.error("Failed to paste from clipboard", error);
      showError(t("providerPage.failedPasteFromClipboard"));
    });

  // The emphasis follows the next likely step: paste is the primary button while the field is
  // empty, save once it has text.
  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        save(input);
      }}
    >
      <Field
        label={t(hasSavedKey ? "providerPage.updateApiKey" : "providerPage.setApiKey", {
          providerName,
        })}
        error={flows.saveError}
      >
        <div className="flex flex-wrap gap-2">
          <TextField
            id="apiKeyInput"
            size="lg"
            autoComplete="off"
            spellCheck={false}
            className="w-auto min-w-sm flex-1"
            placeholder={t("providerPage.enterNewApiKey", { providerName })}
            value={input}
            onValueChange={(text) => {
              // Typing shows that the user has chosen another way than pasting, so the hint must
              // not stay in front.
              pasteHighlight.dismiss();
              flows.changeInput(text);
            }}
          />
          <Tooltip text={t("providerPage.pasteFromClipboardSave")} side="top">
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
              {t("providerPage.pasteSave")}
            </Button>
          </Tooltip>
          <Button
            type="submit"
            size="lg"
            variant={input ? "ink" : "line"}
            disabled={isBusy || !input}
            busy={running === "save"}
          >
            {running === "save" ? t("common:saving") : t("providerPage.saveKey")}
          </Button>
          {flows.canTest && (
            <Button
              size="lg"
              disabled={isBusy || !(input || hasSavedKey)}
              busy={running === "test"}
              onClick={() => flows.run({ type: "test" })}
            >
              {running === "test" ? t("providerPage.testing") : t("providerPage.testKey")}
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
        {t("providerPage.copiedApiKeyClick")}
      </Hint>
    </form>
  );
}
