import type { base as english } from "../en/home-base.ts";
import type { Translation } from "../text-keys.ts";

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
    autoApprove: "Aprobación automática",
    powerUserSettings: "Ajustes avanzados de Git, sandbox, paquetes y MCP",
    webAutomation: "Automatizar la web",
    configureEmbeddedExternalBrowser:
      "Configura sesiones, perfiles y automatización del navegador integrado y del externo.",
    enableTessorinMcpBridge: "Activar el puente MCP de Tessorin",
    letAgentWorkIn: "Permite que el agente trabaje en tu propio navegador mediante su extensión",
    switchBetweenSystemLight: "Cambia entre los modos sistema, claro y oscuro",
    language: "Idioma",
    choosePreferredDisplayLanguage: "Elige el idioma de la interfaz",
    zoomLevel: "Nivel de zoom",
    adjustZoomLevelMake: "Ajusta el zoom para leer mejor el contenido",
    autoUpdate: "Actualización automática",
    automaticallyUpdateAppWhen:
      "Actualiza la aplicación automáticamente cuando hay versiones nuevas",
    releaseChannel: "Canal de publicación",
    chooseBetweenStableBeta: "Elige entre los canales estable y beta",
    runtimeMode: "Modo de ejecución",
    configureNodeRuntimeSettings: "Configura el entorno de ejecución de Node",
    nodePath: "Ruta de Node",
    setCustomNodeJs: "Define una ruta personalizada de Node.js",
    nodeRuntime: "Entorno de ejecución de Node",
    chooseBetweenSystemNode: "Elige entre el Node.js del sistema y el gestionado por VelkrinStudio",
    customizeAppsFolder: "Personalizar la carpeta de apps",
    setTopLevelFolder: "Define la carpeta principal donde VelkrinStudio guarda las apps nuevas",
    defaultChatMode: "Modo de chat predeterminado",
    chooseDefaultModeNew: "Elige el modo predeterminado de los chats nuevos",
    automaticallyApproveCodeChanges: "Aprueba y ejecuta automáticamente los cambios de código",
    appBlueprint: "Plano de la app",
    generateLightweightAppBlueprint:
      "Genera un plano sencillo (nombre, diseño, color, plantilla) antes de construir apps nuevas",
    enableTestingNewApps: "Activar pruebas en las apps nuevas",
    automaticallyOptNewlyCreated:
      "Activa de forma predeterminada las pruebas E2E con IA en las apps nuevas",
    autoExpandPreview: "Ampliar la vista previa automáticamente",
    automaticallyExpandPreviewPanel: "Amplía el panel de vista previa cuando cambia el código",
    keepAppPreviewsRunning: "Mantener siempre en marcha las vistas previas",
    preventIdleAppPreviews:
      "Evita que las vistas previas inactivas se detengan a los 10 minutos; usa más memoria, pero cargan más rápido al cambiar de app",
    notifications: "Notificaciones",
    showNativeNotificationsWhen:
      "Muestra notificaciones del sistema cuando termina una respuesta o un cuestionario te necesita y la aplicación no está en primer plano",
    defaultModel: "Modelo predeterminado",
    modelUsedNewChats: "El modelo para los chats nuevos y para todo lo que no elija uno propio",
    routerModel: "Modelo de enrutamiento",
    chooseModelFastSub:
      "Elige el modelo para subtareas rápidas y los candidatos del modelo automático",
    maxChatTurns: "Máximo de turnos del chat",
    setMaximumNumberConversation: "Define el número máximo de turnos de la conversación",
    maxToolCallsAgent: "Máximo de llamadas a herramientas (agente)",
    setMaximumNumberTool:
      "Define el número máximo de llamadas a herramientas en el modo agente local",
    contextCompaction: "Compactación del contexto",
    automaticallyCompactLongConversations:
      "Compacta automáticamente las conversaciones largas para no superar el límite de contexto",
    imageGenerationModel: "Modelo de generación de imágenes",
    chooseModelUsedGenerate: "Elige el modelo que genera imágenes en el chat",
    videoGenerationModel: "Modelo de generación de vídeos",
    chooseModelUsedGenerateVideos: "Elige el modelo que genera vídeos en el chat",
    modelProviders: "Proveedores de IA",
    configureAiModelProviders: "Configura proveedores de modelos de IA y claves de API",
    plugins: "Plugins",
    connectPluginsMcpServers:
      "Conecta plugins (servidores MCP) para dar nuevas herramientas a la IA",
    pluginCatalog: "Catálogo de plugins",
    browseCuratedPluginsConnect:
      "Explora plugins seleccionados que se conectan con poca configuración",
    telemetryLabel: "Telemetría",
    enableOrDisableAnonymous: "Activa o desactiva la recogida de datos de uso anónimos",
    githubIntegration: "Integración con GitHub",
    connectGithubAccount: "Conecta tu cuenta de GitHub",
    vercelIntegration: "Integración con Vercel",
    connectVercelAccountDeployments: "Conecta tu cuenta de Vercel para los despliegues",
    supabaseIntegration: "Integración con Supabase",
    connectSupabaseProject: "Conecta tu proyecto de Supabase",
    neonIntegration: "Integración con Neon",
    connectNeonDatabase: "Conecta tu base de datos Neon",
    googleDriveIntegration: "Integración con Google Drive",
    disconnectGoogleAccount: "Desconecta tu cuenta de Google",
    morvintCloudRelayHost: "Host de Morvint Cloud Relay",
    pairPhoneWithComputer: "Vincula un móvil con este ordenador",
    agentPermissions: "Permisos",
    configurePermissionsAgentBuilt:
      "Configura los permisos de las herramientas integradas del agente",
    enableSandboxScriptExecution: "Activar la ejecución de scripts en sandbox",
    allowLocalAgentAttachment:
      "Permite que los scripts de adjuntos del agente local inspeccionen archivos con execute_sandbox_script",
    blockUnsafeNpmPackages: "Bloquear paquetes npm inseguros",
    detectUnsafePackagesWith:
      "Detecta y bloquea paquetes inseguros con el servicio de seguridad Socket",
    skipConsentNonSchema: "Omitir el consentimiento para SQL que no cambia el esquema",
    inAgentModeSkip:
      "En el modo agente, omite la petición de consentimiento al ejecutar SQL que no cambia el esquema de la base de datos. Los cambios de esquema siguen necesitando aprobación",
    skipConsentSafeMcp: "Omitir el consentimiento para herramientas MCP seguras",
    inAgentModeUse:
      "En el modo agente, usa un modelo rápido para valorar cada llamada a herramientas MCP y omite el consentimiento de las seguras. Las acciones arriesgadas siguen necesitando aprobación",
    enableCloudSandbox: "Activar el sandbox en la nube",
    runAppOnCloud:
      "Ejecuta tu app en la nube, en un entorno más seguro que usa menos recursos locales",
    enableMcpToolSearch: "Activar la búsqueda de herramientas MCP",
    whenManyMcpTools:
      "Con muchas herramientas MCP activas, deja que el agente las busque cuando las necesite en lugar de listarlas todas en el contexto. Requiere la ejecución de scripts en sandbox",
    enablePnpmUpgradeWarning: "Activar el aviso de actualización de pnpm",
    showPnpmReleaseAge:
      "Muestra el aviso de antigüedad de versiones de pnpm y la actualización con un clic",
    enableCodeExplorer: "Activar el explorador de código",
    letLocalAgentExplore:
      "Permite que el agente local explore proyectos TypeScript configurados con un grafo de código del compilador",
    enableMultipleWindows: "Activar varias ventanas",
    showExperimentalOpenIn:
      'Muestra la acción experimental "Abrir en una ventana nueva" en los menús contextuales de las apps',
    enableSelectAppFrom: "Activar la selección de app en el chat de inicio",
    showAppSelectorIn:
      "Muestra un selector de apps en el chat de inicio para empezar un chat que haga referencia a una app existente",
    resetEverything: "Restablecer todo",
    deleteAllAppsChats:
      "Elimina todas las apps, los chats y la configuración. Esta acción no se puede deshacer.",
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
