/*
 * Supplies the Brazilian Portuguese texts for Drive sync, the names of the settings sections,
 * changes to images, and toasts. Sync results are short fragments that start with a count, whereas
 * the messages about the connection stand on their own.
 */
import type { base as english } from "../en/home-base.ts";
import type { Translation } from "../text-keys.ts";

/**
 * Noun and participle both change with number, so the two conflict texts differ: 1 gives "1
 * conflito mantido como cópia" and 3 gives "3 conflitos mantidos como cópias". The suffixes _one
 * and _other belong to the keys and are not to be translated. In the image texts the participles
 * are feminine to agree with "Imagem", whatever the file is called; single quotes around these
 * strings let the file name stand in double quotes. otherFilesCommitted ends its sentence with a
 * colon and two newlines, so that the files start a paragraph of their own.
 */
export const base: Translation<typeof english> = {
  data: {
    driveSyncEnabled: "Sincronização com o Drive ativada — {{summary}}",
    googleDriveConnected: "Google Drive conectado",
    failedConnectGoogleDrive: "Falha ao conectar o Google Drive",
    driveSyncDisabledFiles: "Sincronização com o Drive desativada (os arquivos ficam no Drive)",
    failedUpdateDriveSync: "Falha ao atualizar a sincronização com o Drive",
    syncFailed: "Falha na sincronização",
  },
  settingsPage: {
    webAutomation: "Automação web",
    modelProviders: "Provedores de IA",
    plugins: "Plugins",
    telemetryLabel: "Telemetria",
    agentPermissions: "Permissões",
    general: "Geral",
    workflow: "Fluxo de trabalho",
    mediaGeneration: "Geração de mídia",
    integrations: "Integrações",
    experiments: "Experimentos",
    dangerZone: "Zona de perigo",
    ai: "IA",
  },
  organization: "Organização {{slug}}",
  unknownError: "Erro desconhecido",
  driveSync: {
    uploaded: "{{count}} enviados",
    downloaded: "{{count}} baixados",
    deletedLocal: "{{count}} removidos localmente",
    deletedRemote: "{{count}} removidos do Drive",
    conflicts_one: "{{count}} conflito mantido como cópia",
    conflicts_other: "{{count}} conflitos mantidos como cópias",
    failed: "{{count}} não puderam ser sincronizados",
    upToDate: "Já está atualizado",
  },
  media: {
    renamed: 'Imagem "{{fileName}}" renomeada',
    deleted: 'Imagem "{{fileName}}" excluída',
    moved: 'Imagem "{{fileName}}" movida',
  },
  toasts: {
    closeError: "Fechar erro",
    copied: "Copiado",
    copyErrorDetails: "Copiar detalhes do erro",
    errorDetails: "Detalhes do erro",
    errorCommittingFilesChanged:
      "Erro ao fazer commit dos outros arquivos alterados {{files}}: {{error}}",
    otherFilesCommitted:
      "Alterações que ainda não estavam em nenhuma versão também receberam o commit:\n\n{{files}}",
    inputRequired: "Resposta necessária",
  },
};
