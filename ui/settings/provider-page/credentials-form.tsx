/*
 * Renders a settings form around fields that the caller supplies, with the submit button, the
 * notice and the outcome of the save below them. The caller owns the field values and the
 * mutation: submitting calls `mutate` without arguments, and the button, the saved mark and the
 * error banner follow that mutation's state.
 */
import type { UseMutationResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface CredentialsFormProps {
  save: UseMutationResult<void, Error, void>;
  canSave?: boolean;
  /** Says what is still missing. */
  notice: ReactNode;
  /** The fields. */
  children: ReactNode;
}

/** The frame of the providers that need more than one key. */
export function CredentialsForm({ save, canSave = true, notice, children }: CredentialsFormProps) {
  const { t } = useTranslator("settings");
  return (
    <form
      className="flex flex-col gap-4 border-t border-line-2 py-4"
      onSubmit={(event) => {
        event.preventDefault();
        // Pending is checked here as well as on the button, so a second submit during a save
        // starts no second mutation.
        if (canSave && !save.isPending) save.mutate();
      }}
    >
      {children}
      <div className="flex items-center gap-3">
        <Button type="submit" size="lg" variant="ink" disabled={!canSave} busy={save.isPending}>
          {save.isPending ? t("common:saving") : t("providerPage.saveSettings")}
        </Button>
        {save.isSuccess && <Status variant="ok">{t("providerPage.saved")}</Status>}
      </div>
      {notice}
      {save.error && (
        <Banner variant="danger" title={t("providerPage.saveError")}>
          {save.error.message}
        </Banner>
      )}
    </form>
  );
}
