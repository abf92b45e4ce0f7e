import { useNavigate } from "@tanstack/react-router";
import { ArrowRight, Eye, EyeOff, Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { EnvVarForm } from "./env-var-form.tsx";
import { InfoHint } from "./info-hint.tsx";
import { useEnvVars } from "./use-env-vars.ts";

export function LocalEnvVarsEditor({ appId }: { appId: number }) {
  const navigate = useNavigate();
  const { envVars, error, change, isSaving } = useEnvVars(appId);
  const [isAdding, setAdding] = useState(false);
  const [editedKey, setEditedKey] = useState<string>();
  const keys = envVars?.map(({ key }) => key) ?? [];

  const renderForm = (close: () => void, initial?: EnvVar) => (
    <EnvVarForm
      initial={initial}
      takenKeys={keys.filter((key) => key !== initial?.key)}
      isSaving={isSaving}
      onSave={(to) => change({ from: initial?.key, to }, { onSuccess: close })}
      onCancel={close}
    />
  );

  return (
    <IntegrationCard
      title={
        <>
          Environment Variables <Badge>Local</Badge>
        </>
      }
      actions={
        <InfoHint text="To modify environment variables for Supabase or production, access your hosting provider's console and update them there." />
      }
    >
      {error && (
        <Banner variant="danger">Error loading environment variables: {error.message}</Banner>
      )}
      {!error && !envVars && <p className="text-2">Loading environment variables...</p>}
      {envVars?.length === 0 && <p className="text-2">No environment variables configured</p>}
      <ul className="divide-y rounded-2 border empty:hidden">
        {envVars?.map((entry, index) => (
          // A file may hold a key twice.
          <li key={`${entry.key}:${index}`} className="px-3 py-2">
            {entry.key === editedKey ? (
              renderForm(() => setEditedKey(undefined), entry)
            ) : (
              <EnvVarRow
                entry={entry}
                isSaving={isSaving}
                onEdit={() => setEditedKey(entry.key)}
                onDelete={() => change({ from: entry.key })}
              />
            )}
          </li>
        ))}
      </ul>
      {isAdding ? (
        renderForm(() => setAdding(false))
      ) : (
        <div className="flex flex-wrap justify-between gap-2">
          <Button disabled={!envVars} onClick={() => setAdding(true)}>
            <Plus />
            Add Environment Variable
          </Button>
          <Button
            variant="ghost"
            onClick={() => void navigate({ to: "/app-details", search: { appId } })}
          >
            More app settings
            <ArrowRight />
          </Button>
        </div>
      )}
    </IntegrationCard>
  );
}

interface EnvVarRowProps {
  entry: EnvVar;
  isSaving: boolean;
  onEdit: () => void;
  onDelete: () => void;
}

/** Many values are secrets, so each is masked until it is asked for. */
function EnvVarRow({ entry: { key, value }, isSaving, onEdit, onDelete }: EnvVarRowProps) {
  const [isShown, setShown] = useState(false);
  return (
    <div className="flex items-center gap-0.5">
      <div className="min-w-0 flex-1 font-mono text-code wrap-anywhere select-text">
        <div>{key}</div>
        <div className="text-3">{isShown ? value : "••••••••••••"}</div>
      </div>
      <IconButton
        size="sm"
        label={`${isShown ? "Hide" : "Show"} ${key}`}
        onClick={() => setShown(!isShown)}
      >
        {isShown ? <EyeOff /> : <Eye />}
      </IconButton>
      <IconButton size="sm" label={`Edit ${key}`} onClick={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton size="sm" label={`Delete ${key}`} disabled={isSaving} onClick={onDelete}>
        <Trash2 />
      </IconButton>
    </div>
  );
}
