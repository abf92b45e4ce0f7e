/*
 * Lists the keys of an app's local environment variables and lets the user add, edit, reveal and
 * delete them. The list carries keys only; a value is fetched when its row is shown or edited. One
 * form serves both adding and editing, and its unfinished text lives in an atom together with the
 * key it started from. Each change goes through the mutation of `useEnvVars`, which then has the
 * keys fetched again.
 */
import { useNavigate } from "@tanstack/react-router";
import { ArrowRight, Eye, EyeOff, Pencil, Plus, Trash2 } from "lucide-react";
import { useAtom } from "jotai";
import { useState } from "react";
import { appFieldName, secretFieldPrefix } from "#bridge/contracts/chat.ts";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { IntegrationCard } from "../integration-card.tsx";
import { EnvVarForm } from "./env-var-form.tsx";
import { InfoHint } from "./info-hint.tsx";
import { useEnvVars, useEnvVarValue } from "./use-env-vars.ts";

export function LocalEnvVarsEditor({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const navigate = useNavigate();
  const { keys, error, change, isSaving } = useEnvVars(appId);
  // `from` is the key of the row that was being edited; it is undefined for a new variable. That
  // is enough to reopen the right form after a remount.
  const [begunAtom] = useState(() =>
    begunFieldAtom<EnvVar & { from?: string }>(appFieldName(`${secretFieldPrefix}env-var`, appId)),
  );
  const [begun, setBegun] = useAtom(begunAtom);
  // Begun text without `from` belongs to the form for a new variable; with `from`, the next line
  // opens that row instead.
  const [isAdding, setAdding] = useState(begun !== undefined && begun.from === undefined);
  const [editedKey, setEditedKey] = useState(begun?.from);
  // The fallback key is never fetched, because the query is disabled while no row is edited.
  const editedValue = useEnvVarValue({ appId, key: editedKey ?? "" }, editedKey !== undefined);

  // Renders the form for a new variable when `initial` is absent, else for that one. `hide` resets
  // the state that opened it.
  const renderForm = (hide: () => void, initial?: EnvVar) => {
    // Cancelling runs this directly, saving only on success, so a failed save leaves the form and
    // its text in place.
    const close = () => {
      setBegun(undefined);
      hide();
    };
    // Begun text goes only to the form it came from: text begun on A is withheld from the form of
    // B, which then starts with B's own value. `takenKeys` leaves out the initial key, so a
    // variable can keep its name but not take another's. A change without `from` adds, one with
    // both `from` and `to` replaces, and one without `to` deletes.
    return (
      <EnvVarForm
        initial={initial}
        begun={begun?.from === initial?.key ? begun : undefined}
        onChange={(entry) => setBegun({ ...entry, from: initial?.key })}
        takenKeys={keys?.filter((key) => key !== initial?.key) ?? []}
        isSaving={isSaving}
        onSave={(to) => change({ from: initial?.key, to }, { onSuccess: close })}
        onCancel={close}
      />
    );
  };

  // A row keeps its normal look after a click on edit until its value has arrived, since the form
  // reads its initial value only once. For the keys A, B, A the rows get the React keys "A:0",
  // "B:0" and "A:1". Adding waits for the keys, without which the check for taken ones would pass
  // everything.
  return (
    <IntegrationCard
      title={
        <>
          {t("integrations.configure.environmentVariables")}{" "}
          <Badge>{t("integrations.configure.local")}</Badge>
        </>
      }
      actions={<InfoHint text={t("integrations.configure.modifyEnvironmentVariablesSupabase")} />}
    >
      {error && (
        <Banner variant="danger">
          {t("integrations.configure.errorLoadingEnvironmentVariables", { message: error.message })}
        </Banner>
      )}
      {!error && !keys && (
        <p className="text-2">{t("integrations.configure.loadingEnvironmentVariables")}</p>
      )}
      {keys?.length === 0 && (
        <p className="text-2">{t("integrations.configure.noEnvironmentVariablesConfigured")}</p>
      )}
      <ul className="divide-y rounded-2 border empty:hidden">
        {keys?.map((key, index) => (
          // A file may hold a key twice. Counted so, a row that is edited outlives changes above it.
          <li
            key={`${key}:${keys.slice(0, index).filter((one) => one === key).length}`}
            className="px-3 py-2"
          >
            {key === editedKey && editedValue !== undefined ? (
              renderForm(() => setEditedKey(undefined), { key, value: editedValue })
            ) : (
              <EnvVarRow
                appId={appId}
                name={key}
                isSaving={isSaving}
                onEdit={() => setEditedKey(key)}
                onDelete={() => change({ from: key })}
              />
            )}
          </li>
        ))}
      </ul>
      {isAdding ? (
        renderForm(() => setAdding(false))
      ) : (
        <div className="flex flex-wrap justify-between gap-2">
          <Button disabled={!keys} onClick={() => setAdding(true)}>
            <Plus />
            {t("integrations.configure.addEnvironmentVariable")}
          </Button>
          <Button
            variant="ghost"
            onClick={() => void navigate({ to: "/app-details", search: { appId } })}
          >
            {t("integrations.configure.moreAppSettings")}
            <ArrowRight />
          </Button>
        </div>
      )}
    </IntegrationCard>
  );
}

interface EnvVarRowProps {
  appId: number;
  name: string;
  /**
   * True while a change to any variable of the app is being saved; it blocks deletion but not
   * showing or editing.
   */
  isSaving: boolean;
  onEdit: () => void;
  onDelete: () => void;
}

function EnvVarRow({ appId, name, isSaving, onEdit, onDelete }: EnvVarRowProps) {
  const { t } = useTranslator("home");
  // Kept per row, so revealing one value leaves the others hidden.
  const [isShown, setShown] = useState(false);
  // Fetches nothing until the row is shown.
  const value = useEnvVarValue({ appId, key: name }, isShown);
  // The dots have a fixed number, so they don't give away the length of the value. They also stand
  // in while a revealed value is still loading.
  return (
    <div className="flex items-center gap-0.5">
      <div className="min-w-0 flex-1 font-mono text-code wrap-anywhere select-text">
        <div>{name}</div>
        <div className="text-3">{isShown && value !== undefined ? value : "••••••••••••"}</div>
      </div>
      <IconButton
        size="sm"
        label={t(
          isShown ? "integrations.configure.hideValue" : "integrations.configure.showValue",
          { name },
        )}
        onClick={() => setShown(!isShown)}
      >
        {isShown ? <EyeOff /> : <Eye />}
      </IconButton>
      <IconButton size="sm" label={t("integrations.configure.edit", { name })} onClick={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton
        size="sm"
        label={t("integrations.configure.delete", { name })}
        disabled={isSaving}
        onClick={onDelete}
      >
        <Trash2 />
      </IconButton>
    </div>
  );
}
