/*
 * Reduces the settings to a fixed list of fields for a report, together with the resolved model,
 * whose effort level is split off into a field of its own. Optional settings that are undefined
 * become null, so they stay visible in JSON, which would drop undefined.
 */
import type { SessionDebugBundle } from "#bridge/contracts/debug-bundle.ts";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";

/** The settings that matter for a problem report. Each is named here, so that no secret slips in. */
export function summarizeSettingsForDebug(
  settings: UserSettings,
  { effortLevel, ...selectedModel }: ResolvedModelSelection,
): SessionDebugBundle["settings"] {
  // Only entries with a boolean value are kept: `{ a: true, b: "x" }` becomes `{ a: true }`.
  // Settings without experiments give null rather than an empty object.
  const experiments = Object.entries(settings.experiments ?? {});
  // Of each provider only its id and whether its API key has a non-empty value are passed on, as
  // in `{ openai: true }`; the key itself is not.
  const providers = Object.entries(settings.providerSettings);
  return {
    selectedModel,
    effortLevel,
    selectedChatMode: settings.selectedChatMode ?? null,
    defaultChatMode: settings.defaultChatMode ?? null,
    autoApproveChanges: settings.autoApproveChanges ?? null,
    maxChatTurnsInContext: settings.maxChatTurnsInContext ?? null,
    enableAutoUpdate: settings.enableAutoUpdate,
    releaseChannel: settings.releaseChannel,
    runtimeMode2: settings.runtimeMode2 ?? null,
    zoomLevel: settings.zoomLevel ?? null,
    previewDeviceMode: settings.previewDeviceMode ?? null,
    enableProLazyEditsMode: settings.enableProLazyEditsMode ?? null,
    proLazyEditsMode: settings.proLazyEditsMode ?? null,
    enableProSmartFilesContextMode: settings.enableProSmartFilesContextMode ?? null,
    enableProWebSearch: settings.enableProWebSearch ?? null,
    proSmartContextOption: settings.proSmartContextOption ?? null,
    enableSupabaseWriteSqlMigration: settings.enableSupabaseWriteSqlMigration ?? null,
    agentToolConsents: settings.agentToolConsents ?? null,
    experiments:
      settings.experiments === undefined
        ? null
        : Object.fromEntries(
            experiments.filter(
              (entry): entry is [string, boolean] => typeof entry[1] === "boolean",
            ),
          ),
    customNodePath: settings.customNodePath ?? null,
    providerSetupStatus: Object.fromEntries(
      providers.map(([id, { apiKey }]) => [id, Boolean(apiKey?.value)]),
    ),
  };
}
