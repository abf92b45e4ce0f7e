/*
 * Assembles the Spanish home texts into one tree. Phrases for creating, importing, renaming and
 * deleting apps, for themes, prompts, bug reports and screenshots are written here, while thirteen
 * sections come from sibling modules and hang below the top level under their own names. Control
 * never passes through it: the modules are evaluated on import and the finished object is
 * exported. The English tree serves as a type only, whereas the sections are real imports that
 * must exist at run time.
 */
import type { home as english } from "../en/home.ts";
import type { Translation } from "../text-keys.ts";
import { integrations } from "./home-integrations.ts";
import { preview } from "./home-preview.ts";
import { browser } from "./home-browser.ts";
import { files } from "./home-files.ts";
import { library } from "./home-library.ts";
import { navigation } from "./home-navigation.ts";
import { tests } from "./home-tests.ts";
import { automation } from "./home-automation.ts";
import { machines } from "./home-machines.ts";
import { base } from "./home-base.ts";
import { app } from "./home-app.ts";
import { shell } from "./home-shell.ts";
import { shared } from "./home-shared.ts";

/**
 * The sections enter by shorthand, so the name of each import is also its key: renaming the import
 * of shell alone would move its texts to another path. This help and the help within shell are
 * separate objects at different depths and do not merge. Slots keep their English names; with
 * version "2.0", whatsNew reads "Novedades de la versión 2.0". "Importada" is feminine to agree
 * with "aplicación", whatever name is put in. deleteItemConfirmation is in single quotes because
 * its text puts double quotes around the item's name. AI_RULES.md is a file name and the sample
 * repository URL a pattern, so neither is translated.
 */
export const home: Translation<typeof english> = {
  openInNewWindow: "Abrir en una ventana nueva",
  mentionFileInChat: "Mencionar en el chat",
  buildingApp: "Construyendo tu aplicación",
  settingUp: "Morvint Studio está preparando tu aplicación.",
  mightTakeMoment: "Puede tardar un momento.",
  moreIdeas: "Más ideas",

  failedCreateApp: "No se pudo crear la aplicación: {{error}}",
  failedCreateChat: "No se pudo crear el chat: {{error}}",
  failedFinishSetup: "La aplicación se creó, pero su configuración falló: {{error}}",
  startingChat: "Iniciando tu chat",
  creatingNewChat: "Morvint Studio está creando un chat nuevo en tu aplicación.",
  whatsNew: "Novedades de la versión {{version}}",
  releaseNotesTitle: "Notas de la versión {{version}}",
  importApp: "Importar aplicación",
  importAppDescription: "Trae una aplicación desde una carpeta o desde GitHub.",
  importRunsCode:
    "El código de una aplicación se ejecuta en este ordenador en cuanto la abres, también los scripts de sus paquetes. Importa solo aquello en lo que confíes.",
  importExperimentalWithoutHelp: "La importación es experimental.",
  importExperimental: "La importación es experimental. Si algo sale mal, infórmanos desde Ayuda.",
  localFolder: "Carpeta local",

  yourGithubRepos: "Tus repos de GitHub",
  githubUrl: "URL de GitHub",
  selectFolder: "Seleccionar carpeta",
  selectingFolder: "Seleccionando carpeta...",
  selectedFolder: "Carpeta seleccionada:",
  clearSelection: "Borrar selección",
  copyToVelkrinStudioApps: "Copiar a la carpeta Morvint Studio Projects",
  appNameExists: "Ya existe una aplicación con este nombre. Elige otro.",
  appName: "Nombre de la aplicación",
  appNameOptional: "Nombre de la aplicación (opcional)",
  enterNewAppName: "Introduce un nombre para la aplicación nueva",
  leaveEmptyForRepo: "Déjalo vacío para usar el nombre del repositorio",
  advancedOptions: "Opciones avanzadas",
  installCommand: "Comando de instalación",
  startCommand: "Comando de inicio",
  bothCommandsRequired: "Introduce los dos comandos o ninguno.",
  noAiRulesFound: "No se encontró AI_RULES.md.",
  importingApp: "Importando aplicación...",
  import: "Importar",
  noRepositoriesFound: "No se encontraron repositorios",
  repositoryUrl: "URL del repositorio",
  repositoryUrlPlaceholder: "https://github.com/user/repo.git",
  appImportedWithRules: "Aplicación importada. Morvint Studio está escribiendo su AI_RULES.md.",
  appImported: "Aplicación importada",
  successfullyImported: "{{name}} importada",
  successfullyImportedWithAdjustedFolder: "{{name}} importada en la carpeta {{folderName}}",
  failedFetchRepos: "No se pudieron cargar tus repositorios",
  failedCheckAppName: "No se pudo comprobar el nombre de la aplicación: {{error}}",
  failedImportRepo: "No se pudo importar el repositorio: {{error}}",
  createNewApp: "Crear aplicación nueva",
  createAppUsingTemplate: "Crea una aplicación a partir de la plantilla {{template}}.",
  enterAppName: "Introduce un nombre para la aplicación",
  appNameAlreadyExists: "Ya existe una aplicación con este nombre.",
  appFolderPreview: "La carpeta de la aplicación se llamará {{folderName}}.",
  folderSanitizedPreview: "La carpeta se llamará {{folderName}}.",
  renameFolderCollision: "Ya existe una carpeta llamada {{folderName}}.",
  renameFolderDescription: "La carpeta pasará a llamarse {{folderName}}.",
  createApp: "Crear aplicación",
  forceCloseDetected: "Morvint Studio no se cerró correctamente",
  forceCloseDescription:
    "La última sesión terminó de forma inesperada. Si sigue ocurriendo, infórmanos del problema.",

  noDiagnosticData: "No se registraron datos de diagnóstico.",
  processMetrics: "Morvint Studio",
  memory: "Memoria:",
  cpu: "CPU:",
  systemMetrics: "Sistema",
  communityCodeNotice: "Código de la comunidad",
  communityCodeWarning: "Esta plantilla es de la comunidad, no de Morvint Studio.",
  communityCodeRisk: "Su código se ejecuta en tu ordenador y podría causar daños.",
  communityCodeReview: "Revisa el código y continúa solo si confías en su autor.",
  deleteItemTitle: "¿Eliminar {{itemType}}?",
  deleteItemConfirmation:
    '¿Seguro que quieres eliminar "{{itemName}}"? Esta acción no se puede deshacer.',
  setup: {
    buildNewApp: "Construir una aplicación nueva",
  },
  customTheme: {
    title: "Crear tema personalizado",
    description: "Crea un tema personalizado a mano o generándolo con IA.",
  },
  editTheme: {
    title: "Editar tema",
    description: "Modifica los ajustes y el prompt de tu tema personalizado.",
  },
  prompt: {
    createTitle: "Crear prompt nuevo",
    createDescription: "Crea una plantilla de prompt nueva para tu biblioteca.",
    editTitle: "Editar prompt",
    editDescription: "Edita tu plantilla de prompt.",
  },
  help: {
    needHelp: "¿Necesitas ayuda con Morvint Studio?",
    helpOptions: "Si necesitas ayuda o quieres informar de un problema, estas son tus opciones:",

    openDocs: "Abrir documentación",

    reportBug: "Informar de un error",

    preparingReport: "Preparando informe...",
    uploadChatSession: "Subir sesión de chat",

    preparingUpload: "Preparando subida...",
    failedToLoadChatSession:
      "No se pudo cargar la sesión de chat. Inténtalo de nuevo o informa del problema manualmente.",

    conversationLogged:
      "Esta conversación puede registrarse y usarse para mejorar el producto. No incluyas aquí información sensible.",
    typeQuestion: "Escribe tu pregunta...",
    sending: "Enviando...",
    send: "Enviar",
    uploadComplete: "Subida completa",

    okToUpload: "¿Subir la sesión de chat?",
    reviewSubmission:
      "Revisa la información que se enviará. Incluye tus mensajes del chat, información del sistema y una instantánea de tu código.",
    chatMessages: "Mensajes del chat",

    codebaseSnapshot: "Instantánea del código",
    systemInformation: "Información del sistema",

    logs: "Registros",
    upload: "Subir",
  },
  screenshot: {
    takeScreenshot: "¿Hacer una captura de pantalla?",
    takeScreenshotRecommended: "Hacer una captura de pantalla (recomendado)",
    betterResponses: "¡Así recibirás respuestas mejores y más rápidas!",
    fileWithoutScreenshot: "Informar del error sin captura de pantalla",
    mightNotHelp: "Intentaremos responder, pero quizá no podamos ayudar tanto.",

    capturedToClipboard: "¡Captura copiada al portapapeles! Pégala en el issue de GitHub.",
    createGithubIssue: "Crear issue de GitHub",
  },
  preview,
  integrations,

  browser,
  files,
  library,
  navigation,
  shared,
  tests,
  automation,
  machines,
  base,
  app,
  shell,
  lastKnownState: "Último estado conocido: {{date}}",
};
