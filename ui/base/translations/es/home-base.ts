/*
 * Holds the Spanish texts for Drive sync, the names of the settings sections, changes to media
 * files, and the toasts. The error and question toasts read their labels from `toasts`, under keys
 * such as `base.toasts.copied`.
 */
import type { base as english } from "../en/home-base.ts";
import type { Translation } from "../text-keys.ts";

/**
 * The endings `_one` and `_other` are plural forms of one key, `conflicts`, chosen by `count`: 1
 * gives "1 conflicto guardado como copia" and 3 gives "3 conflictos guardados como copias". Code
 * asks for the key without the ending. Some toast texts are never seen but read aloud, such as
 * `errorDetails`, which names the scrolling area of an error. The blank line in
 * `otherFilesCommitted` sets the file names apart from the sentence.
 */
export const base: Translation<typeof english> = {
  data: {
    driveSyncEnabled: "Sincronización con Drive activada: {{summary}}",
    googleDriveConnected: "Google Drive conectado",
    failedConnectGoogleDrive: "No se pudo conectar Google Drive",
    driveSyncDisabledFiles:
      "Sincronización con Drive desactivada (los archivos se quedan en Drive)",
    failedUpdateDriveSync: "No se pudo actualizar la sincronización con Drive",
    syncFailed: "Error de sincronización",
  },
  settingsPage: {
    webAutomation: "Automatizar webs",
    modelProviders: "Proveedores de IA",
    plugins: "Plugins",
    telemetryLabel: "Telemetría",
    agentPermissions: "Permisos",
    general: "General",
    workflow: "Flujo de trabajo",
    mediaGeneration: "Multimedia",
    integrations: "Integraciones",
    experiments: "Experimentos",
    dangerZone: "Zona de peligro",
    ai: "IA",
  },
  organization: "Organización {{slug}}",
  unknownError: "Error desconocido",
  driveSync: {
    uploaded: "{{count}} subidos",
    downloaded: "{{count}} descargados",
    deletedLocal: "{{count}} quitados en local",
    deletedRemote: "{{count}} quitados de Drive",
    conflicts_one: "{{count}} conflicto guardado como copia",
    conflicts_other: "{{count}} conflictos guardados como copias",
    failed: "{{count}} no se pudieron sincronizar",
    upToDate: "Ya está al día",
  },
  media: {
    renamed: 'Imagen "{{fileName}}" renombrada',
    deleted: 'Imagen "{{fileName}}" eliminada',
    moved: 'Imagen "{{fileName}}" movida',
  },
  toasts: {
    closeError: "Cerrar el error",
    copied: "Copiado",
    copyErrorDetails: "Copiar los detalles del error",
    errorDetails: "Detalles del error",
    errorCommittingFilesChanged:
      "Error al confirmar los demás archivos modificados {{files}}: {{error}}",
    otherFilesCommitted:
      "También se han confirmado cambios que aún no estaban en ninguna versión:\n\n{{files}}",
    inputRequired: "Se necesita tu respuesta",
  },
};
