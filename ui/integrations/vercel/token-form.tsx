/*
 * Takes a Vercel access token from the user and saves it through the bridge, with buttons that
 * open the pages for signing up and for creating a token. The typed text lives in local state
 * until it has been saved. A successful save marks the cached Vercel queries as stale, so views
 * that failed with the former token load again.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { vercelPageUrl } from "./site.ts";

export function VercelTokenForm() {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const [text, setText] = useState("");
  // Copied tokens often carry blanks or a line end, so ` abc ` is saved as `abc`. Text made of
  // blanks alone trims to nothing, which disables the button and stops the submit.
  const token = text.trim();
  const save = useMutation({
    mutationFn: () => ipcClient.vercel.saveToken({ token }),
    onSuccess() {
      // Takes the secret out of the field once it is stored, and thereby disables the button until
      // another token is typed. After a failure the text stays, so the user can correct it.
      setText("");
      // What the former token was refused.
      void queryClient.invalidateQueries({ queryKey: queryKeys.vercel.all });
    },
  });

  // This component renders its own form, and HTML does not allow one form inside another, so it
  // has to be placed beside other forms. An error without a message falls back to a general text.
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        // Enter in the field reaches this handler too, so the empty token is refused here and not
        // just by the button.
        if (token) save.mutate();
      }}
    >
      <h3 className="font-medium">{t("integrations.vercel.connectToVercel")}</h3>
      <Banner>
        {t("integrations.vercel.setupInstructions")}
        <ol className="mt-1 list-decimal pl-chip text-2">
          <li>{t("integrations.vercel.signUpFirst")}</li>
          <li>{t("integrations.vercel.goToSettings")}</li>
          <li>{t("integrations.vercel.copyToken")}</li>
        </ol>
        <div className="mt-2 mb-1 flex flex-wrap gap-2">
          <Button size="sm" onClick={() => openExternalUrl(vercelPageUrl("signup"))}>
            {t("integrations.vercel.signUp")}
          </Button>
          <Button
            size="sm"
            onClick={() => openExternalUrl(vercelPageUrl("account", "settings", "tokens"))}
          >
            {t("integrations.vercel.openSettings")}
          </Button>
        </div>
      </Banner>
      <Field label={t("integrations.vercel.accessToken")} disabled={save.isPending}>
        <TextField
          size="lg"
          type="password"
          autoComplete="off"
          placeholder={t("integrations.vercel.enterToken")}
          value={text}
          onValueChange={setText}
        />
      </Field>
      <Button
        type="submit"
        variant="ink"
        className="self-start"
        busy={save.isPending}
        disabled={!token}
      >
        {t(save.isPending ? "integrations.vercel.savingToken" : "integrations.vercel.saveToken")}
      </Button>
      {save.error && (
        <Banner variant="danger">
          {save.error.message || t("integrations.vercel.failedSaveToken")}
        </Banner>
      )}
      {save.isSuccess && <Banner variant="ok">{t("integrations.vercel.tokenSaved")}</Banner>}
    </form>
  );
}
